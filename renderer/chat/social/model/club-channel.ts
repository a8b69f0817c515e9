import type { Conversation } from '@vostrala/api/records/chat'
import { onScopeDispose, watch, type Ref } from 'vue'
import { api } from '../../../core/api'
import { clubEntry } from '../../../core/directories'
import { socketReady, socketRequest } from '../../../core/socket'
import type { Selection } from './selection'

/** Shows a club's channel, unless the selection has moved or `wanted` says no by the time that it is there. */
export async function openClubChannel(
  selection: Selection,
  clubId: number,
  wanted = () => true,
): Promise<void> {
  const { chat } = selection
  const latest = selection.beginMove()
  const valid = () => latest() && wanted()
  try {
    const answer = await api.openClubConversation(clubId)
    if (!valid()) return
    const existing = chat.conversations.find(({ id }) => id === answer.id)
    const club_name = answer.club_name ?? (clubEntry(clubId)?.name || existing?.club_name || null)
    const row: Conversation = { ...existing, ...answer, club_name }
    if (answer.temporary) {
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
    selection.showChat(row.id)
  } catch (failure) {
    if (!valid()) return
    if (selection.channel.value === 'room') selection.reselectAfterRoom()
    selection.showFailure(failure, '打开频道失败')
  }
}

const announce = (id: number) => socketRequest('ctl.club.preview', { conversation_id: id })

/** The server pushes the channel of a club that the user hasn't joined only while it knows that it is looked at. */
export function reportPreviews({ chat, showFailure }: Selection, watchedId: Readonly<Ref<number>>): void {
  let steps = Promise.resolve()

  async function step(id: number) {
    const shown = () => chat.previewActive === id
    if (!socketReady.value || !shown()) return
    try {
      await announce(id)
      if (id && shown()) await chat.loadHistory(id)
    } catch (failure) {
      if (id && shown()) showFailure(failure, '打开频道失败')
    }
  }

  watch([() => (chat.isTemporary(watchedId.value) ? watchedId.value : 0), socketReady], ([id, ready]) => {
    chat.previewActive = id
    if (ready) steps = steps.then(() => step(id))
  })
  onScopeDispose(() => {
    chat.previewActive = 0
    if (socketReady.value) announce(0).catch(() => {})
  })
}
