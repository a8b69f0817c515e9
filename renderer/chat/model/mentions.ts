import type { NameLookup } from './messages'

/** Where a mention's label stands in the composer's text; `end` is exclusive. */
export interface MentionSpan {
  /** 0 stands for everyone. */
  uid: number
  start: number
  end: number
}

const TOKEN = /<@(\d+)>/g

export const mentionLabel = (userId: number, nameOf: NameLookup): string =>
  userId === 0 ? '@全体' : `@${nameOf(userId) || '已退出的玩家'}`

export function decodeMentions(wire: string, nameOf: NameLookup): { text: string; spans: MentionSpan[] } {
  const spans: MentionSpan[] = []
  let grown = 0
  const text = wire.replace(TOKEN, (token, id: string, at: number) => {
    const label = mentionLabel(Number(id), nameOf)
    spans.push({ uid: Number(id), start: at + grown, end: at + grown + label.length })
    grown += label.length - token.length
    return label
  })
  return { text, spans }
}

export const renderMentionText = (wire: string, nameOf: NameLookup): string =>
  decodeMentions(wire, nameOf).text

/** Replaces the labels of mentions by their codes, such as `<@3>`. `spans` must be in order and must not overlap. */
export function encodeMentions(text: string, spans: readonly MentionSpan[]): string {
  let wire = ''
  let taken = 0
  for (const { uid, start, end } of spans) {
    wire += `${text.slice(taken, start)}<@${uid}>`
    taken = end
  }
  return wire + text.slice(taken)
}
