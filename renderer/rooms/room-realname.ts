import { computed } from 'vue'
import { accountState } from '../core/data'
import { useSession } from '../core/session'

/** For whom the prompt is open: one opened under another account must not show. */
const owner = accountState<number | null>(() => null)

const { currentUser } = useSession()
const needsRoomRealname = computed(() => currentUser.value?.realname_verified === false)
const roomRealnameOpen = computed(() => owner.value !== null && owner.value === currentUser.value?.id)

/** Asked before a room is entered or created; without a verified name it opens the prompt, and the caller stops. */
function requireRoomRealname(): boolean {
  if (!needsRoomRealname.value) return true
  owner.value = currentUser.value!.id
  return false
}

function closeRoomRealname(): void {
  owner.value = null
}

export const useRoomRealname = () => ({
  needsRoomRealname,
  roomRealnameOpen,
  requireRoomRealname,
  closeRoomRealname,
})
