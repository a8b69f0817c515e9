/** Marks a file input while the system's file picker is open, which the page can't detect otherwise. */
export const choosingFile = 'data-choosing'

/** Keeps the mark `choosingFile` on file inputs up to date. Returns a function that ends this. */
export function markFileChoice(): () => void {
  const listening = new AbortController()
  function mark({ type, target }: Event) {
    if (target instanceof HTMLInputElement && target.type === 'file')
      target.toggleAttribute(choosingFile, type === 'click')
  }
  for (const type of ['click', 'change', 'cancel'])
    document.addEventListener(type, mark, { capture: true, signal: listening.signal })
  return () => listening.abort()
}
