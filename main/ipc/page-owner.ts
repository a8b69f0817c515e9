import type { WebContents } from 'electron'

/**
 * Names a page as the owner of what it starts, and runs `end` when the page is destroyed. With `page-change` that
 * happens also when it crashes or navigates.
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
    // The page is gone by then, so nobody is left to hear of a failure.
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
