import { ref } from 'vue'
import { useRouter } from 'vue-router'
import { api } from '../../../core/api'
import { inTime } from '../../../core/request'
import { clearActiveRoom, useActiveRoom, whileExiting } from '../../../seat'

/** The time limit for leaving the room, in milliseconds. Signing out has its own limit. */
const LEAVE_MS = 2000

export function useSignOut() {
  const router = useRouter()
  const { activeRoom } = useActiveRoom()
  const signOutConfirm = ref(false)

  async function endSession() {
    await api.logout()
    await router.replace('/login')
  }

  async function signOut() {
    if (activeRoom.value) signOutConfirm.value = true
    else await endSession()
  }

  async function confirmSignOutFromRoom() {
    const room = activeRoom.value
    if (room) {
      await whileExiting(async () => {
        await inTime(api.leaveRoom(room.id), LEAVE_MS).catch(() => {})
        clearActiveRoom(room.id)
      })
    }
    await endSession()
  }

  return { activeRoom, signOutConfirm, signOut, confirmSignOutFromRoom }
}
