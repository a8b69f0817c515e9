/**
 * Holds the shape checks for document data of unknown type, and a search through such data for
 * something that would show.
 */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

const visibleTypes = new Set<unknown>(['image', 'attachment', 'table', 'horizontalRule'])

/** Whether a document would show anything. */
export function hasRichTextContent(document: unknown): boolean {
  // The explicit stack replaces recursion, so a very deeply nested document can't overflow the
  // call stack.
  const waiting = [document]
  while (waiting.length > 0) {
    const node = waiting.pop()
    if (!isRecord(node)) continue
    if (visibleTypes.has(node.type) || (typeof node.text === 'string' && node.text.trim())) return true
    for (const child of listOf(node.content)) waiting.push(child)
  }
  return false
}
