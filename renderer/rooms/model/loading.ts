import { ref, watch } from 'vue'
import { inTime } from '../../core/request'
import { fetchResource } from '../../core/resources'
import { clearActiveRoom, exitingRoom, setActiveRoom } from '../../seat'
import { failureText } from '../../ui'
import type { RoomPage } from './room-page'

interface AfterLoad {
  connect: () => Promise<void>
  refreshMediaMatch: () => Promise<void>
}

/** Fetches the room, and acts on what it says: a seat is taken up, an open room is entered, a closed one left. */
export function useRoomLoading(page: RoomPage, { connect, refreshMediaMatch }: AfterLoad) {
  const { roomId, room, error, overlay } = page
  const loading = ref(!room.value)

  async function load(force = true) {
    const id = roomId.value
    const stillHere = page.visit()
    const failed = page.notice.attempt('房间加载失败')
    if (!room.value) {
      loading.value = true
      error.value = ''
    }
    try {
      const detail = await inTime(fetchResource('room-detail', [id], { force }))
      if (!stillHere()) return
      loading.value = false
      if (page.connectionStopped.value || exitingRoom.value) return

      if (detail.status === 'closed') {
        clearActiveRoom(id)
        if (page.state.value.roomId === String(id)) void overlay.leaveInBackground(id)
        return
      }
      if (page.hasSeat.value) setActiveRoom(detail)
      if (!page.connected.value && !page.blockedByActiveRoom.value && !page.passwordGated.value)
        await connect()
      if (stillHere()) await refreshMediaMatch()
    } catch (failure) {
      if (!stillHere()) return
      loading.value = false
      if (room.value) failed(failure)
      else error.value = failureText(failure, '房间加载失败')
    }
  }

  watch(
    roomId,
    () => {
      loading.value = !room.value
      void load(false)
    },
    { immediate: true },
  )

  // A load that ended during an exit was dropped, and with it the entry into this room.
  watch(exitingRoom, (exiting) => {
    if (!exiting && !page.connectionStopped.value) void load()
  })

  watch(page.isClosed, (closed) => {
    if (!closed) return
    void overlay.leaveInBackground(roomId.value)
    clearActiveRoom(roomId.value)
  })

  return { loading, load }
}
