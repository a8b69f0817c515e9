import { onScopeDispose, watch, type Ref } from 'vue'
import { useAccount, useLatest } from '../../../core/data'
import { socketReady, socketRequest } from '../../../core/socket'
import { openClubConversation } from '../../store'
import type { Selection } from './selection'

/**
 * Opens a club's channel and shows it, unless the selection has changed by then or `wanted` returns false. If the user
 * is writing elsewhere, the channel is shown after that.
 */
export async function openClubChannel(
  selection: Selection,
  clubId: number,
  wanted = () => true,
): Promise<void> {
  const move = selection.moves.begin()
  const valid = () => !move.aborted && wanted()
  const failed = selection.notice.attempt('打开频道失败')
  try {
    const id = await openClubConversation(clubId, valid)
    if (id) selection.whenFree(() => wanted() && selection.showChat(id))
  } catch (failure) {
    if (!valid()) return
    if (selection.channel.value === 'room') selection.whenFree(selection.reselectAfterRoom)
    failed(failure)
  }
}

/** When the user joins a club, adds its channel to the list, or lets them write in it if it is on screen already. */
export function listJoinedChannels({ findClubChannel }: Selection): void {
  const account = useAccount()
  const stay = useLatest().begin()
  const joined = () => account.myClubs.flatMap(({ club_id, subscribed }) => (subscribed ? [club_id] : []))
  watch(joined, (now, before) => {
    for (const clubId of now)
      if (!before.includes(clubId) && !findClubChannel(clubId))
        // The user hasn't asked for this, so a failure stays silent. If they open the channel, it is tried again.
        openClubConversation(clubId, () => !stay.aborted).catch(() => {})
  })
}

const announce = (id: number) => socketRequest('ctl.club.preview', { conversation_id: id })

/** Tells the server which club's channel the user is previewing. Only then does the server push its messages. */
export function reportPreviews({ chat, notice }: Selection, watchedId: Readonly<Ref<number>>): void {
  let steps = Promise.resolve()

  async function step(id: number) {
    const shown = () => chat.previewActive === id
    if (!socketReady.value || !shown()) return
    const failed = notice.attempt('打开频道失败')
    try {
      await announce(id)
      if (id && shown()) await chat.loadHistory(id)
    } catch (failure) {
      if (id && shown()) failed(failure)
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
