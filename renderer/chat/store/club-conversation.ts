import { api } from '../../core/api'
import { clubEntry } from '../../core/directories'
import { useChat } from './shared-store'

/** Opens a club's channel, adds it to the store and returns its id, or undefined if `isCurrent` is false by then. */
export async function openClubConversation(
  clubId: number,
  isCurrent: () => boolean,
): Promise<number | undefined> {
  const chat = useChat()
  const answer = await api.openClubConversation(clubId)
  if (!isCurrent()) return
  const existing = chat.conversations.find(({ id }) => id === answer.id)
  const row = api.normalizeConversation(answer, existing && { ...existing, club_name: null })
  row.club_name ??= clubEntry(clubId)?.name || existing?.club_name || null
  if (row.temporary) {
    const quiet = {
      unread: 0,
      muted: true,
      pinned: false,
      last_read_seq: row.last_seq,
      last_mention_seq: 0,
    }
    chat.openPreview({ ...row, ...quiet })
  } else {
    chat.promotePreview(row.id)
    chat.putConversation(row)
  }
  return row.id
}
