/**
 * A control that is disabled while its work runs loses the keyboard's focus to the page, in a form all of its fields
 * do. Whoever works by keyboard gets it back with the control. Returns what ends that.
 */
export function returnLostFocus(): () => void {
  let last: HTMLElement | null = null
  const onFocus = ({ target }: FocusEvent) => void (last = target as HTMLElement)
  // Going elsewhere, also by a press on the bare page, is the user's own doing.
  const onBlur = () => last?.matches(':disabled') || (last = null)
  const observer = new MutationObserver(() => {
    const isLost = last?.isConnected && document.activeElement === document.body && !last.matches(':disabled')
    if (isLost) last!.focus({ preventScroll: true })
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
