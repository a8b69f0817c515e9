import type { WebContents } from 'electron'

/**
 * Returns a function that registers a page as the owner of the work that it starts, and returns the page's id. `end` is
 * called with this id when the page is destroyed, and with `page-change` also when it crashes or navigates.
 */
export function createPageOwner(
  end: (owner: number) => unknown,
  endsOn: 'destroyed' | 'page-change' = 'destroyed',
) {
  const known = new Set<number>()
  return (contents: WebContents): number => {
    const { id } = contents
    if (known.has(id)) return id
    known.add(id)
    // Failures are ignored: the page that could show them is gone.
    const finish = () =>
      void Promise.resolve()
        .then(() => end(id))
        .catch(() => {})
    contents.once('destroyed', () => {
      known.delete(id)
      finish()
    })
    if (endsOn === 'page-change') {
      contents.on('render-process-gone', finish)
      contents.on('did-start-navigation', ({ isMainFrame }) => {
        if (isMainFrame) finish()
      })
    }
    return id
  }
}
