import type { Conversation, ServiceInboxItem } from '@vostrala/api/records/chat'
import { harvestDirectories } from '../directories'
import { findConversation, normalizeConversation } from './conversations'
import { conversationApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened, repeatable } from './mutation'

function inboxConversation(item: ServiceInboxItem): Conversation {
  const { created_at: _at, member_nickname: _name, member_avatar_url: _avatar, ...conversation } = item
  return normalizeConversation({ ...conversation, kind: 'club_service' })
}

const open = repeatable(async (clubId: number, body: { member_user_id: number } | { checkin: true }) => {
  const { id, conversation_summary: summary } = await conversationApi.openClubService(clubId, body)
  return { id, summary }
})

/** Opens a member's conversation with the club's staff. Without `memberId`, opens the user's own. */
export const openClubServiceConversation = (clubId: number, memberId = 0) =>
  open(clubId, { member_user_id: memberId })
export const openClubCheckinConversation = (clubId: number) => open(clubId, { checkin: true })

export async function listClubServiceInbox(clubId: number, keyword: string, page: number) {
  const askedAt = Date.now()
  const query = { keyword, page, page_size: 20, include_members: true }
  const inbox = withLists(await conversationApi.clubServiceInbox(clubId, query), 'items', 'members')
  harvestDirectories(
    inbox.items.map((item) => ({
      user_id: item.service_member_user_id,
      nickname: item.member_nickname,
      avatar_url: item.member_avatar_url,
    })),
    askedAt,
  )
  return {
    conversations: inbox.items.map(inboxConversation),
    members: inbox.members,
    total: inbox.total,
    memberTotal: inbox.member_total ?? 0,
    pageSize: inbox.page_size,
  }
}

export async function getClubServiceInboxItem(clubId: number, conversationId: number): Promise<Conversation> {
  const query = { conversation_id: conversationId, page_size: 1 }
  const { items } = await conversationApi.clubServiceInbox(clubId, query)
  const item = items?.find(({ id }) => id === conversationId)
  if (!item) throw new Error('找不到管家会话')
  return inboxConversation(item)
}

export const setClubServiceAIReply = defineMutation({
  send: (id: number, paused: boolean) => conversationApi.setClubServiceAIReply(id, { paused }),
  invalidates: [],
  effect: async (id, paused) => {
    const { ai_paused_until = null } = (await findConversation(id)) ?? {}
    return Date.parse(ai_paused_until ?? '') > Date.now() === paused ? { answer: { ai_paused_until } } : null
  },
})
export const resolveClubServiceConversation = defineMutation({
  send: async (id: number): Promise<void> => {
    await conversationApi.resolveClubService(id)
  },
  invalidates: [],
  effect: async (id) => happened((await findConversation(id))?.service_pending === false),
})
