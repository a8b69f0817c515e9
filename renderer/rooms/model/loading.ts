import { ref, watch } from 'vue'
import { useLatest } from '../../core/data'
import { fetchResource } from '../../core/resources'
import { clearActiveRoom, exitingRoom, noteLostSeat, setActiveRoom } from '../../seat'
import { failureText } from '../../ui'
import type { RoomPage } from './room-page'

interface AfterLoad {
  connect: () => Promise<void>
  refreshMediaMatch: () => Promise<void>
}

/** Loads the room and acts on its state: resumes the user's seat, enters an open room, leaves a closed one. */
export function useRoomLoading(page: RoomPage, { connect, refreshMediaMatch }: AfterLoad) {
  const { roomId, room, error, overlay } = page
  const loading = ref(!room.value)
  const loads = useLatest()

  /** Gives up the seat. The frame tells the user, because a dialog or the chat may cover this page. */
  function giveUpSeat() {
    if (page.isActiveHere.value) noteLostSeat({ roomId, closedReason: room.value?.closed_reason ?? '' })
    clearActiveRoom(roomId)
  }

  async function load(force = true) {
    const run = loads.begin()
    const failed = page.notice.attempt('房间加载失败')
    if (!room.value) {
      loading.value = true
      error.value = ''
    }
    try {
      const detail = await fetchResource('room-detail', [roomId], { force })
      if (run.aborted) return
      loading.value = false
      if (page.connectionStopped.value || exitingRoom.value) return

      if (detail.status === 'closed') {
        giveUpSeat()
        if (page.state.value.roomId === String(roomId)) void overlay.leaveInBackground(roomId)
        return
      }
      if (page.hasSeat.value) setActiveRoom(detail)
      if (!page.connected.value && !page.blockedByActiveRoom.value && !page.passwordGated.value)
        await connect()
      if (!run.aborted) await refreshMediaMatch()
    } catch (failure) {
      if (run.aborted) return
      loading.value = false
      if (!room.value) error.value = failureText(failure, '房间加载失败')
      // In a connected room, a failed reload only means that the page shows old data. The frame reports that.
      else if (!page.connected.value) failed(failure)
    }
  }

  void load(false)

  // If a load ends during an exit, the room isn't entered. Therefore it is loaded again after the exit.
  watch(exitingRoom, (exiting) => {
    if (!exiting && !page.connectionStopped.value) void load()
  })

  watch(page.isClosed, (closed) => {
    if (!closed) return
    void overlay.leaveInBackground(roomId)
    giveUpSeat()
  })

  return { loading, load }
}
