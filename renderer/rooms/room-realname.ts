import { computed } from 'vue'
import { accountState } from '../core/data'
import { useSession } from '../core/session'

/** The user for whom the prompt is open. Another account must not see it. */
const owner = accountState<number | null>(() => null)

const { currentUser } = useSession()
const needsRoomRealname = computed(() => currentUser.value?.realname_verified === false)
const roomRealnameOpen = computed(() => owner.value !== null && owner.value === currentUser.value?.id)

/** Called before a room is entered or created. Without a verified name, opens the prompt and returns false. */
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
