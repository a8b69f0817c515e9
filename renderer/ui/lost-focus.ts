/**
 * Gives the keyboard's focus back to a control that was disabled while its work ran. The browser moves the focus to the
 * page when the focused control, or the whole form around it, is disabled. Returns a function that ends this.
 */
export function returnLostFocus(): () => void {
  let last: HTMLElement | null = null
  const isResting = () => last?.matches(':disabled') ?? false
  function onFocus({ target }: FocusEvent) {
    // If a dialog takes over the focus of a disabled control inside it, `last` stays that control.
    if (!isResting() || !(target as HTMLElement).contains(last)) last = target as HTMLElement
  }
  // If the control isn't disabled, the user has moved the focus away, and it must not be returned.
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
