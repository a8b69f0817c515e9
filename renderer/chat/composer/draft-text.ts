import { decodeMentions, encodeMentions, mentionLabel, type MentionSpan } from '../model'

/** What the text box shows, and where the mentions stand in it. */
interface DraftView {
  text: string
  spans: MentionSpan[]
}

/** `wire` is the draft as it is stored and sent, `text` is what the text box shows, and `caret` is a position in it. */
interface DraftEdit {
  wire: string
  text: string
  caret: number
}

type NameLookup = (userId: number) => string

/** Returns the mentions that remain, at their new places, when `inserted` characters replace `start` to `end`. */
function spansAround(spans: MentionSpan[], start: number, end: number, inserted: number): MentionSpan[] {
  const shift = inserted - (end - start)
  return spans.flatMap((span) => {
    if (span.end <= start) return [span]
    return span.start >= end ? [{ ...span, start: span.start + shift, end: span.end + shift }] : []
  })
}

/** Returns the "@" before the caret and the text after it. Null if this text has a blank or the "@" is in a mention. */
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
 * Returns the range of the old text that an edit has replaced. The texts alone don't always tell this: an "@" typed
 * before "@Ann" looks the same as one typed into it. An edit always ends at the caret, which decides.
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
 * Returns the draft after the text box has changed to `value`. Deleting a part of a mention removes it all. Any other
 * edit of a mention leaves its letters as plain text: changing the text box would interrupt the input method.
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

  // The recipients see a typed or pasted code such as `<@3>` as a mention, so the text box shows one, too.
  const { text, spans } = decodeMentions(wire, nameOf)
  if (text !== edited) caret = snapCaretOutOfMention(spans, Math.max(0, caret + text.length - edited.length))
  return { wire, text, caret }
}
