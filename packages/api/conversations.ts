/*
 * Builds the table of functions for conversations, messages and what happens inside a room: voice,
 * teams, matches and media. Each entry couples a path template with the types of its arguments and
 * reply, and a call runs through `endpoints` to the `send` that the caller supplied. Nothing is
 * stored here, so cursors, sequence numbers and ids from one reply must be kept by the caller and
 * passed to the next call.
 */
import { endpoints, type ApiAdapter } from './endpoints'
import type * as Chat from './records/chat'
import type { Items, Sent } from './records/page'
import type { RoomDetail, RoomInviteResult, RoomMatch } from './records/rooms'
import type * as Voice from './records/voice'

type Json = Record<string, unknown>
/**
 * `since` takes the `cursor` of the previous list reply. The known service conversations go out as
 * one string, although the reply has them as an array of numbers, so the caller must convert them.
 */
type ListQuery = { since?: string; conversation_id?: number; known_service_conversation_ids?: string }
type InboxQuery = {
  keyword?: string
  page?: number
  page_size?: number
  include_members?: boolean
  conversation_id?: number
}
/**
 * The body names either a member or a check-in. `checkin` has the literal type `true`, so `{
 * checkin: false }` doesn't compile.
 */
type OpenServiceBody = { member_user_id: number } | { checkin: true }
/**
 * Both fields are optional, and the body is sent as given: `updateConversation(5, { muted: true
 * })` says nothing about `pinned`.
 */
type Settings = Partial<Pick<Chat.Conversation, 'muted' | 'pinned'>>

/**
 * The number called `id` changes its meaning with the path: it can be an event, a conversation, a
 * message, a room, a match or a media publisher. The compiler sees only numbers and can't catch a
 * mix-up. For example, `startMatchMedia` takes a match, but `stopMatchMedia` and
 * `matchMediaPublisherStatus` take a publisher.
 */
export function createConversationApi(send: ApiAdapter) {
  const { get, post, put, patch, del } = endpoints(send)
  // Arguments must follow the order of the placeholders, with the body last: `setRoomMemberTeam(7,
  // 42, { team_id: 2 })` sends PUT to `/rooms/7/members/42/team`. Replies typed as `Partial` may
  // lack any field, `items` included, so callers need a fallback. Only `startMatchMedia` is marked
  // `slow`, which gives it the longer time limit.
  return {
    listEventRoomMatches: get<[id: number], Items<RoomMatch>>('/events/{id}/room-matches'),
    listConversations: get<[query?: ListQuery], Partial<Chat.ConversationListResult>>('/conversations'),
    openClubService: post<[clubID: number, body: OpenServiceBody], Chat.OpenedConversation>(
      '/conversations/club-service/{clubID}',
    ),
    clubServiceInbox: get<[clubID: number, query?: InboxQuery], Chat.ServiceInboxReply>(
      '/clubs/{clubID}/service-conversations',
    ),
    clubServiceParticipants: get<[id: number], Items<Chat.ConversationParticipant>>(
      '/conversations/{id}/participants',
    ),
    clubMentionMembers: get<[id: number, query?: Chat.MentionMembersQuery], Partial<Chat.MentionMembersPage>>(
      '/conversations/{id}/mention-members',
    ),
    conversationTyping: post<[id: number]>('/conversations/{id}/typing', 'no-reply'),
    setClubServiceAIReply: post<[id: number, body: { paused: boolean }], { ai_paused_until: string | null }>(
      '/conversations/{id}/ai-reply',
    ),
    resolveClubService: post<[id: number], unknown>('/conversations/{id}/resolve'),
    listMessages: get<[id: number, query?: Chat.MessageHistoryQuery], Partial<Chat.MessageHistoryPage>>(
      '/conversations/{id}/messages',
    ),
    sendMessage: post<[id: number, body: Chat.OutgoingMessage], Sent<Chat.SentMessage>>(
      '/conversations/{id}/messages',
    ),
    searchMessages: get<[query?: Json], unknown>('/messages/search'),
    readConversation: post<[id: number, body: { seq: number }], unknown>('/conversations/{id}/read'),
    revokeMessage: post<[id: number]>('/messages/{id}/revoke', 'no-reply'),
    openDirect: post<[body: { user_id: number }], Chat.Conversation>('/conversations/direct'),
    openRoomConversation: post<[roomID: number], Chat.OpenedConversation>('/conversations/room/{roomID}'),
    openClubConversation: post<[clubID: number], Chat.OpenedConversation>('/conversations/club/{clubID}'),
    updateConversation: patch<[id: number, body: Settings], unknown>('/conversations/{id}'),
    leaveConversation: del<[id: number]>('/me/conversations/{id}', 'no-reply'),
    reportMessage: post<[id: number, body: { reason: string; note: string }], unknown>(
      '/messages/{id}/report',
    ),
    voiceToken: post<[id: number], Sent<Voice.VoiceToken>>('/rooms/{id}/voice/token'),
    voiceRoster: get<[id: number], unknown>('/rooms/{id}/voice/roster'),
    roomTeams: get<[id: number], Sent<Voice.RoomTeamsSnapshot>>('/rooms/{id}/teams'),
    createRoomTeam: post<[id: number, body: { user_id: number }], Sent<Voice.RoomTeamsSnapshot>>(
      '/rooms/{id}/teams',
    ),
    setRoomMemberTeam: put<
      [id: number, userID: number, body: { team_id: number }],
      Sent<Voice.RoomTeamsSnapshot>
    >('/rooms/{id}/members/{userID}/team'),
    roomVoiceChannels: get<[id: number], unknown>('/rooms/{id}/voice/channels'),
    createRoomVoiceChannel: post<[id: number], unknown>('/rooms/{id}/voice/channels'),
    selectRoomVoiceChannel: put<[id: number, body: Json], unknown>('/rooms/{id}/voice/channel'),
    roomMediaAvailability: get<[id: number], Voice.RoomMediaAvailability>('/rooms/{id}/media'),
    listRoomMatches: get<[id: number], Items<RoomMatch>>('/rooms/{id}/matches'),
    setRoomMatch: put<[id: number, body: { match_id: number | null }], Sent<RoomDetail>>('/rooms/{id}/match'),
    startMatchMedia: post<[id: number, body: { with_game_audio: boolean }], Voice.MatchMediaStart>(
      '/matches/{id}/media/start',
      'slow',
    ),
    stopMatchMedia: post<[id: number], unknown>('/media/publishers/{id}/stop'),
    matchMediaPublisherStatus: get<[id: number], Voice.MatchMediaStatus>('/media/publishers/{id}/status'),
    rollDice: post<[id: number], unknown>('/rooms/{id}/dice'),
    inviteToRoom: post<
      [id: number, body: { user_ids: number[]; club_ids: number[] }],
      Sent<RoomInviteResult>
    >('/rooms/{id}/invites'),
    muteRoomMember: post<[id: number, body: { user_id: number; muted: boolean }], unknown>(
      '/rooms/{id}/voice/mute',
    ),
    setRoomVoicePolicy: post<[id: number, body: Voice.VoicePolicy], Voice.VoicePolicy>(
      '/rooms/{id}/voice/policy',
    ),
  }
}
