import { api } from '../../core/api'
import { isStewardConversationFor } from '../model'
import { useChat } from './shared-store'
import { signedInUserId } from './state'

/**
 * Opens a member's conversation with the club's staff and returns its id. The member can be the user or somebody else.
 * Returns undefined if `isCurrent` is false by then. With `checkin`, the server adds the day's check-in card.
 */
export async function openStewardConversation(
  club: { id: number; name?: string; avatar_url?: string | null },
  memberId: number,
  isCurrent: () => boolean,
  checkin = false,
): Promise<number | undefined> {
  const chat = useChat()
  const own = memberId === signedInUserId()
  const open = chat.beginClubServiceOpen()
  try {
    const { id, summary } = await (checkin
      ? api.openClubCheckinConversation(club.id)
      : api.openClubServiceConversation(club.id, own ? 0 : memberId))
    if (!isCurrent()) return
    const listed = () =>
      chat.conversations.find((row) => isStewardConversationFor(row, id, club.id, memberId))

    const known = chat.conversations.find((row) => row.id === id)
    let fetched = summary && api.normalizeConversation({ id, kind: 'club_service', ...summary }, known)
    if (!fetched) {
      await chat.waitForHydration()
      if (!isCurrent()) return
      // The user's own conversation is loaded with the list, because only staff may read the inbox.
      if (!listed() && own) {
        await chat.loadConversations()
        if (!isCurrent()) return
      } else if (!listed()) {
        const item = await api.getClubServiceInboxItem(club.id, id)
        if (!isCurrent()) return
        // If a push or a list load has added the conversation meanwhile, its row is used instead of `item`.
        if (!listed())
          fetched = { ...item, club_name: club.name ?? null, club_avatar_url: club.avatar_url ?? null }
      }
    }
    const row = fetched ?? listed()
    if (!row || !isStewardConversationFor(row, id, club.id, memberId) || !open.register(row, !!fetched))
      throw new Error(checkin ? '打开签到会话失败' : '打开管家会话失败')
    return id
  } finally {
    open.finish()
  }
}
