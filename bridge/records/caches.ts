import type { Conversation } from '@vostrala/api/records/chat'
import type { PeopleEntry } from '@vostrala/api/records/people'

export interface ChatCache {
  cursor: string | null
  conversations: Conversation[]
}

export interface PeopleCache {
  people: PeopleEntry[]
}
