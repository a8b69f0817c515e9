import { computed, ref, shallowRef, watch } from 'vue'
import type { StewardSessionDetail } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { currentActionLabel } from '../cards/steward-actions'

const POLL_MS = 1500

/** What the steward may do on this machine, followed while its owner has the steward's conversation on screen. */
export function useRepairSession(isOwner: () => boolean, conversationId: () => number) {
  const detail = shallowRef<StewardSessionDetail | null>(null)
  const busy = ref(false)
  let withdrawals = 0

  watch(
    isOwner,
    (owner, _before, onCleanup) => {
      detail.value = null
      if (!owner) return
      let timer: ReturnType<typeof setTimeout> | undefined
      let wanted = true
      async function poll() {
        const asked = withdrawals
        const answer = await bridge()
          .stewardRepair.read()
          .catch(() => undefined)
        if (!wanted) return
        // An answer from before a withdrawal would bring the banner back.
        if (answer !== undefined && asked === withdrawals) detail.value = answer
        timer = setTimeout(poll, POLL_MS)
      }
      void poll()
      onCleanup(() => {
        wanted = false
        clearTimeout(timer)
      })
    },
    { immediate: true },
  )

  const repairBanner = computed(() => {
    if (!detail.value?.fullAccess) return null
    const { session } = detail.value
    const isHere = !session.conversation_id || session.conversation_id === conversationId()
    if (session.status !== 'active' || !isHere) return null
    return { action: currentActionLabel(detail.value) }
  })

  async function withdraw() {
    if (busy.value) return
    busy.value = true
    try {
      await bridge().stewardRepair.permission(false)
      withdrawals += 1
      detail.value &&= { ...detail.value, fullAccess: false }
    } catch {
      // The banner stays, and says truly that the steward is still authorised.
    } finally {
      busy.value = false
    }
  }

  return { repairBanner, busy, withdraw }
}
