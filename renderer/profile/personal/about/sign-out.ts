import { ref } from 'vue'
import { useRouter } from 'vue-router'
import { api } from '../../../core/api'
import { inTime } from '../../../core/request'
import { clearActiveRoom, useActiveRoom } from '../../../seat'

/** A server that doesn't answer keeps the user for two seconds: half for the room, half for the account. */
const ANSWER_MS = 1000

export function useSignOut() {
  const router = useRouter()
  const { activeRoom } = useActiveRoom()
  const signOutConfirm = ref(false)

  async function endSession(limitMs?: number) {
    await api.logout(limitMs)
    await router.replace('/login')
  }

  async function signOut() {
    if (activeRoom.value) signOutConfirm.value = true
    else await endSession()
  }

  async function confirmSignOutFromRoom() {
    const room = activeRoom.value
    if (room) {
      await inTime(api.leaveRoom(room.id), ANSWER_MS).catch(() => {})
      clearActiveRoom(room.id)
    }
    await endSession(ANSWER_MS)
  }

  return { activeRoom, signOutConfirm, signOut, confirmSignOutFromRoom }
}
