import { api } from '../../core/api'
import { isStewardConversationFor } from '../model'
import { useChat } from './shared-store'

/** Opens a member's conversation with the club's staff and gives its id; nothing once the caller has moved on. */
export async function openStewardConversation(
  club: { id: number; name?: string; avatar_url?: string | null },
  memberId: number,
  isCurrent: () => boolean,
): Promise<number | undefined> {
  const chat = useChat()
  const open = chat.beginClubServiceOpen()
  try {
    const { id, summary } = await api.openClubServiceConversation(club.id, memberId)
    if (!isCurrent()) return
    const listed = () =>
      chat.conversations.find((row) => isStewardConversationFor(row, id, club.id, memberId))

    let fetched = summary && api.normalizeConversation({ id, kind: 'club_service', ...summary })
    if (!fetched) {
      await chat.waitForHydration()
      if (!isCurrent()) return
      if (!listed()) {
        const item = await api.getClubServiceInboxItem(club.id, id)
        if (!isCurrent()) return
        // A push or a list load may have brought it meanwhile.
        if (!listed())
          fetched = { ...item, club_name: club.name ?? null, club_avatar_url: club.avatar_url ?? null }
      }
    }
    const row = fetched ?? listed()
    if (!row || !isStewardConversationFor(row, id, club.id, memberId) || !open.register(row, !!fetched))
      throw new Error('打开管家会话失败')
    return id
  } finally {
    open.finish()
  }
}
