import type {
  Conversation,
  ConversationListResult,
  MentionMembersPage,
  MentionMembersQuery,
  MessageHistoryPage,
  MessageHistoryQuery,
  OpenedConversation,
  OutgoingMessage,
  SentMessage,
} from '@vostrala/api/records/chat'
import { fetchMe } from '../session'
import { readConversationList, readHistory, readSentMessage } from './chat-replies'
import { conversationApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened, repeatable } from './mutation'
import { getRoom } from './rooms'

/** Adds fields that a reply with a single conversation lacks: from `known`, its row in the list, or with defaults. */
export function normalizeConversation(reply: OpenedConversation, known?: Conversation): Conversation {
  const { people: _people, conversation_summary: summary, ...conversation } = reply
  const blank = {
    last_read_seq: 0,
    last_mention_seq: 0,
    muted: false,
    pinned: false,
    unread: 0,
    room_title: null,
    room_status: null,
    club_name: null,
    club_avatar_url: null,
    peer_user_id: 0,
    last_body: '',
    last_kind: '',
  }
  return { ...blank, ...known, ...conversation, ...summary } as Conversation
}

export async function listConversations(
  since?: string,
  conversationId?: number,
  knownServiceIds?: string,
): Promise<ConversationListResult> {
  const reply = await conversationApi.listConversations({
    since,
    conversation_id: conversationId,
    known_service_conversation_ids: knownServiceIds,
  })
  return readConversationList(reply)
}

export const listMessages = async (id: number, query?: MessageHistoryQuery): Promise<MessageHistoryPage> =>
  readHistory(await conversationApi.listMessages(id, query))

export const sendMessage = async (id: number, message: OutgoingMessage): Promise<SentMessage> =>
  readSentMessage(
    await conversationApi.sendMessage(id, {
      kind: message.kind ?? 'text',
      body: message.body ?? '',
      payload: message.payload,
      image_id: message.image_id,
      mentions: message.mentions ?? [],
      client_msg_id: message.client_msg_id,
    }),
  )

export async function readConversation(id: number, seq: number): Promise<void> {
  await conversationApi.readConversation(id, { seq })
}
export const revokeMessage = (id: number) => conversationApi.revokeMessage(id)
export async function reportMessage(id: number, report: { reason: string; note?: string }): Promise<void> {
  await conversationApi.reportMessage(id, { reason: report.reason, note: report.note ?? '' })
}

// The server creates each conversation only once, so these requests can be repeated.
export const openDirectConversation = repeatable((userId: number) =>
  conversationApi.openDirect({ user_id: userId }),
)
export const openRoomConversation = repeatable(async (roomId: number) =>
  normalizeConversation(await conversationApi.openRoomConversation(roomId)),
)
export const openClubConversation = repeatable((clubId: number) =>
  conversationApi.openClubConversation(clubId),
)

export async function listConversationParticipants(id: number) {
  return withLists(await conversationApi.clubServiceParticipants(id), 'items')
}
export async function listMentionMembers(
  id: number,
  query?: MentionMembersQuery,
): Promise<MentionMembersPage> {
  const reply = await conversationApi.clubMentionMembers(id, query)
  return { can_mention_all: false, ...withLists(reply, 'items') }
}

/** Returns the conversation from the server's present list, or undefined if the list doesn't contain it. */
export const findConversation = async (id: number): Promise<Conversation | undefined> =>
  (await listConversations(undefined, id)).items.find((row) => row.id === id)

// Nothing becomes stale: pushes keep the conversation list in the chat store up to date.
export const updateConversation = defineMutation({
  send: async (id: number, changes: Partial<Pick<Conversation, 'muted' | 'pinned'>>): Promise<void> => {
    await conversationApi.updateConversation(id, changes)
  },
  invalidates: [],
  effect: async (id, { muted, pinned }) => {
    const row = await findConversation(id)
    return happened(!!row && row.muted === (muted ?? row.muted) && row.pinned === (pinned ?? row.pinned))
  },
})
export const leaveConversation = defineMutation({
  send: async (id: number): Promise<void> => {
    await conversationApi.leaveConversation(id)
  },
  invalidates: [],
  effect: async (id) => happened(!(await findConversation(id))),
})

/** Asks the server whether the user is an agent of the club to which the conversation belongs. */
export async function isAgentOfConversationClub(
  conversation: Pick<Conversation, 'kind' | 'club_id' | 'room_id'>,
): Promise<boolean> {
  const { kind, club_id, room_id } = conversation
  if (kind !== 'club' && kind !== 'room') return false
  const { agent_clubs: clubs } = await fetchMe()
  if (!clubs?.length) return false
  const clubId = kind === 'room' && room_id ? (await getRoom(room_id)).club_id : club_id
  return clubs.some(({ id }) => id === clubId)
}
