/** Returns whether a dialog is open. It has the user's attention, and a modal one would block the mouse in a tour. */
export const isDialogOpen = (): boolean =>
  document.querySelector('dialog[open], [aria-modal="true"]') !== null

const isElement = (node: Node) => node.nodeType === Node.ELEMENT_NODE

/** Calls `onChange` when elements are added or removed and when dialogs open or close. Returns a function to end it. */
export function observePage(onChange: () => void): () => void {
  const observer = new MutationObserver((records) => {
    // If only text changes, for example in a clock, the page counts as unchanged.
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
