/**
 * A control that is disabled while its work runs loses the keyboard's focus to the page, in a form all of its fields
 * do. Whoever works by keyboard gets it back with the control. Returns what ends that.
 */
export function returnLostFocus(): () => void {
  let last: HTMLElement | null = null
  const isResting = () => last?.matches(':disabled') ?? false
  function onFocus({ target }: FocusEvent) {
    // A dialog takes the focus that its content has lost, and only keeps it for that.
    if (!isResting() || !(target as HTMLElement).contains(last)) last = target as HTMLElement
  }
  // Going elsewhere, also by a press on the bare page, is the user's own doing.
  const onBlur = () => isResting() || (last = null)
  const observer = new MutationObserver(() => {
    const now = document.activeElement
    if (last && last !== now && now?.contains(last) && !isResting()) last.focus({ preventScroll: true })
  })

  document.addEventListener('focusin', onFocus)
  document.addEventListener('focusout', onBlur)
  observer.observe(document, { subtree: true, attributeFilter: ['disabled'] })
  return () => {
    document.removeEventListener('focusin', onFocus)
    document.removeEventListener('focusout', onBlur)
    observer.disconnect()
  }
}
