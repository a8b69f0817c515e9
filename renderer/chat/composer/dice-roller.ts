/*
 * Sends a dice request for the current room and exposes whether rolling is blocked and which error
 * to show. A roll is blocked while its request runs and for two seconds after a success or a 429
 * answer. A room change detaches the running request, whose late result then no longer touches the
 * state.
 */
import { computed, onScopeDispose, ref, watch } from 'vue'
import { api } from '../../core/api'
import { isOutcomeUnknown } from '../../core/api/outcome'
import { useLatest } from '../../core/data'
import { isRoomGoneError, refreshActiveRoom } from '../../seat'
import { failureText } from '../../ui'

const COOLDOWN_MS = 2000

/** Rolls the dice. The result is a message, which `expectRoll` can look for if the reply to the request gets lost. */
export function useDiceRoller(roomId: () => number | undefined, expectRoll: () => () => Promise<boolean>) {
  const running = ref(false)
  const cooling = ref(false)
  const error = ref('')
  const disabled = computed(() => running.value || cooling.value)
  let timer: ReturnType<typeof setTimeout> | undefined
  const rolls = useLatest()

  function coolDown() {
    cooling.value = true
    timer = setTimeout(() => (cooling.value = false), COOLDOWN_MS)
  }

  async function roll() {
    const id = roomId()
    if (!id || disabled.value) return
    const own = rolls.begin()
    // Called before the request, so that a message arriving ahead of the reply can still be
    // noticed.
    const hasArrived = expectRoll()
    running.value = true
    error.value = ''
    try {
      await api.rollDice(id).catch(async (failure: unknown) => {
        // If the reply is lost but the message has come, the roll counts as a success.
        if (!isOutcomeUnknown(failure) || !(await hasArrived())) throw failure
      })
      if (!own.aborted) coolDown()
    } catch (failure) {
      if (isRoomGoneError(failure)) void refreshActiveRoom(id)
      if (own.aborted) return
      if ((failure as { status?: number } | null)?.status === 429) coolDown()
      else error.value = failureText(failure, '掷骰失败')
    } finally {
      if (!own.aborted) running.value = false
    }
  }

  watch(roomId, () => {
    rolls.end()
    // The detached roll skips its own reset in `finally`, so this must be done here.
    running.value = false
    error.value = ''
  })
  onScopeDispose(() => clearTimeout(timer))
  return { disabled, error, roll }
}
