/** A dialog has the user's attention, and a modal one would leave a tour on top of it without a working mouse. */
export const isDialogOpen = (): boolean =>
  document.querySelector('dialog[open], [aria-modal="true"]') !== null

const isElement = (node: Node) => node.nodeType === Node.ELEMENT_NODE

/** Calls back when elements came or went and when dialogs opened or closed. Returns what ends it. */
export function observePage(onChange: () => void): () => void {
  const observer = new MutationObserver((records) => {
    // A ticking number replaces nothing but text.
    const isChanged = records.some(
      ({ type, addedNodes, removedNodes }) =>
        type === 'attributes' || [...addedNodes, ...removedNodes].some(isElement),
    )
    if (isChanged) onChange()
  })
  observer.observe(document.body, {
    subtree: true,
    childList: true,
    attributeFilter: ['open', 'aria-modal'],
  })
  return () => observer.disconnect()
}
