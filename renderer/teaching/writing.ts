/** Returns the text field with the cursor, or null. */
export function findEditor(): HTMLTextAreaElement | HTMLInputElement | null {
  const element = document.activeElement
  const isField = element instanceof HTMLTextAreaElement || element instanceof HTMLInputElement
  return isField && element.selectionStart !== null ? element : null
}

/** Returns whether the cursor is in a field with text, which the user hasn't sent yet. */
export function isWriting(within: Element = document.body): boolean {
  const editor = findEditor()
  return editor !== null && within.contains(editor) && editor.value.trim() !== ''
}
