/** Marks the field for files whose system dialog is open: the page sees nothing else of that. */
export const choosingFile = 'data-choosing'

/** Returns what ends the marking. */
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
