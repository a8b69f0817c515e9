/** The text field that holds the cursor. */
export function findEditor(): HTMLTextAreaElement | HTMLInputElement | null {
  const element = document.activeElement
  const isField = element instanceof HTMLTextAreaElement || element instanceof HTMLInputElement
  return isField && element.selectionStart !== null ? element : null
}

/** The cursor stands behind words that the user hasn't sent yet. */
export function isWriting(within: Element = document.body): boolean {
  const editor = findEditor()
  return editor !== null && within.contains(editor) && editor.value.trim() !== ''
}
