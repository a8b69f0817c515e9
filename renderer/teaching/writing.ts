/** The cursor stands behind words that the user hasn't sent yet. */
export function isWriting(within: Element = document.body): boolean {
  const editor = document.activeElement
  if (!editor || !within.contains(editor)) return false
  const isText = editor instanceof HTMLTextAreaElement || editor instanceof HTMLInputElement
  return isText && editor.selectionStart !== null && editor.value.trim() !== ''
}
