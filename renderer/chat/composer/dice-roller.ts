import { computed, onScopeDispose, ref, watch } from 'vue'
import { api } from '../../core/api'
import { isRoomGoneError, refreshActiveRoom } from '../../seat'
import { failureText } from '../../ui'

const COOLDOWN_MS = 2000

/** The dice button. The roll itself arrives as a message, like everybody else's. */
export function useDiceRoller(roomId: () => number | undefined) {
  const running = ref(false)
  const cooling = ref(false)
  const error = ref('')
  const disabled = computed(() => running.value || cooling.value)
  let timer: ReturnType<typeof setTimeout> | undefined
  let disposed = false

  function coolDown() {
    if (disposed) return
    cooling.value = true
    timer = setTimeout(() => (cooling.value = false), COOLDOWN_MS)
  }

  async function roll() {
    const id = roomId()
    if (!id || disabled.value) return
    running.value = true
    error.value = ''
    try {
      await api.rollDice(id)
      coolDown()
    } catch (failure) {
      if ((failure as { status?: number } | null)?.status === 429) coolDown()
      else if (!disposed && id === roomId()) error.value = failureText(failure, '掷骰失败')
      if (isRoomGoneError(failure)) void refreshActiveRoom(id)
    } finally {
      running.value = false
    }
  }

  watch(roomId, () => (error.value = ''))
  onScopeDispose(() => {
    disposed = true
    clearTimeout(timer)
  })
  return { disabled, error, roll }
}
