import { decodeMentions, encodeMentions, mentionLabel, type MentionSpan } from '../model'

/** What the text box shows, and where the mentions stand in it. */
interface DraftView {
  text: string
  spans: MentionSpan[]
}

/** The draft as it is stored and sent, the text that shows it, and where the caret belongs in that. */
interface DraftEdit {
  wire: string
  text: string
  caret: number
}

type NameLookup = (userId: number) => string

/** The labels that are left, at their new places, when the range is replaced by so many characters. */
function spansAround(spans: MentionSpan[], start: number, end: number, inserted: number): MentionSpan[] {
  const shift = inserted - (end - start)
  return spans.flatMap((span) => {
    if (span.end <= start) return [span]
    return span.start >= end ? [{ ...span, start: span.start + shift, end: span.end + shift }] : []
  })
}

/** The "@" and what was typed after it, when that ends at the caret. */
export function findMentionQuery(
  { text, spans }: DraftView,
  caret: number,
): { at: number; query: string } | null {
  const at = text.slice(0, caret).lastIndexOf('@')
  const query = text.slice(at + 1, caret)
  if (at < 0 || /\s/.test(query) || spans.some(({ start, end }) => start <= at && at < end)) return null
  return { at, query }
}

export function snapCaretOutOfMention(spans: MentionSpan[], caret: number): number {
  const span = spans.find(({ start, end }) => start < caret && caret < end)
  if (!span) return caret
  return caret - span.start < span.end - caret ? span.start : span.end
}

export function insertMention(
  view: DraftView,
  start: number,
  end: number,
  uid: number,
  nameOf: NameLookup,
): DraftEdit {
  const label = mentionLabel(uid, nameOf)
  const spans = [
    ...spansAround(view.spans, start, end, label.length + 1),
    { uid, start, end: start + label.length },
  ]
  spans.sort((a, b) => a.start - b.start)
  const text = `${view.text.slice(0, start)}${label} ${view.text.slice(end)}`
  return { wire: encodeMentions(text, spans), text, caret: start + label.length + 1 }
}

/**
 * The range of the old text that an edit replaced. An edit ends at the caret, which decides where the texts alone
 * can't: an "@" typed before "@Ann" looks the same as one typed into it.
 */
function replacedRange(before: string, after: string, caret: number) {
  let tail = 0
  const longestTail = Math.min(before.length, after.length - caret)
  while (tail < longestTail && before.at(-1 - tail) === after.at(-1 - tail)) tail += 1
  let start = 0
  const longestHead = Math.min(before.length, after.length) - tail
  while (start < longestHead && before[start] === after[start]) start += 1
  return { start, end: before.length - tail, inserted: after.slice(start, after.length - tail) }
}

/**
 * The draft after the text box has changed to `value`. Deleting a part of a label removes all of it. Any other edit
 * of a label leaves its letters as plain text, because changing the box would break off the input method.
 */
export function applyComposerEdit(
  view: DraftView,
  value: string,
  caret: number,
  { nameOf, deleting }: { nameOf: NameLookup; deleting: boolean },
): DraftEdit {
  let { start, end, inserted } = replacedRange(view.text, value, caret)
  const cut = deleting ? view.spans.filter((span) => span.start < end && start < span.end) : []
  if (cut.length > 0) {
    start = Math.min(start, cut[0]!.start)
    end = Math.max(end, cut.at(-1)!.end)
    caret = start + inserted.length
  }
  const edited = view.text.slice(0, start) + inserted + view.text.slice(end)
  const wire = encodeMentions(edited, spansAround(view.spans, start, end, inserted.length))

  // A token that was typed or pasted is a mention to everybody who gets it, so it shows as one here too.
  const { text, spans } = decodeMentions(wire, nameOf)
  if (text !== edited) caret = snapCaretOutOfMention(spans, Math.max(0, caret + text.length - edited.length))
  return { wire, text, caret }
}
