import type { Conversation } from '@vostrala/api/records/chat'
import type { PeopleEntry } from '@vostrala/api/records/people'
import type { ChatCache, PeopleCache } from '../../bridge'
import { isRecord, isText } from '../ipc/read'

const MAX_CONVERSATIONS = 200
const MAX_PEOPLE = 500

/** Returns the list. If it is longer than `limit`, only the entries with the greatest keys are returned. */
function keepGreatest<Entry>(list: unknown, limit: number, keyOf: (entry: Entry) => string | number) {
  const entries: Entry[] = Array.isArray(list) ? list : []
  if (entries.length <= limit) return entries
  const order = (a: string | number, b: string | number) => (a < b ? 1 : a > b ? -1 : 0)
  return entries.toSorted((a, b) => order(keyOf(a), keyOf(b))).slice(0, limit)
}

const newestRows = (list: unknown) =>
  keepGreatest<Conversation>(list, MAX_CONVERSATIONS, (row) => row?.last_message_at ?? '')

/** Reads the fields of a chat cache that comes from a page or from its file. Missing fields stay missing. */
export function readChatCache(value: unknown): Partial<ChatCache> {
  const { cursor, conversations } = isRecord(value) ? value : {}
  return {
    ...(cursor !== undefined && { cursor: isText(cursor) ? cursor : null }),
    ...(conversations !== undefined && { conversations: newestRows(conversations) }),
  }
}

export function readPeopleCache(value: unknown): PeopleCache {
  const people = isRecord(value) ? value.people : []
  return { people: keepGreatest<PeopleEntry>(people, MAX_PEOPLE, (entry) => entry?.seen_at ?? 0) }
}
