import type { WebContents } from 'electron'

/** Runs `end` once for each page that ever asks, when that page goes away. */
export function createPageOwner(
  end: (owner: number) => unknown,
  alsoOn: 'destroyed' | 'page-change' = 'destroyed',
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
    if (alsoOn === 'page-change') {
      contents.on('render-process-gone', finish)
      contents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
        if (isMainFrame && !isSameDocument) finish()
      })
    }
    return id
  }
}
