import { computed, ref, shallowRef, watch } from 'vue'
import type { StewardSessionDetail } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { useLatest } from '../../core/data'
import { currentActionLabel } from '../cards/steward-actions'

const POLL_MS = 1500

/** Follows what the steward may do on this machine while its owner has the steward's conversation on screen. */
export function useRepairSession(isOwner: () => boolean, conversationId: () => number) {
  const detail = shallowRef<StewardSessionDetail | null>(null)
  const busy = ref(false)
  const reads = useLatest()

  watch(
    isOwner,
    (owner, _before, onCleanup) => {
      detail.value = null
      if (!owner) return
      async function poll() {
        const read = reads.begin()
        const answer = await bridge()
          .stewardRepair.read()
          .catch(() => undefined)
        if (answer !== undefined && !read.aborted) detail.value = answer
      }
      void poll()
      const timer = setInterval(poll, POLL_MS)
      onCleanup(() => {
        reads.end()
        clearInterval(timer)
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
      // An earlier `read` may still be running, and its answer would bring the banner back.
      reads.end()
      detail.value &&= { ...detail.value, fullAccess: false }
    } catch {
      // The banner stays, which is correct: the steward is still authorised.
    } finally {
      busy.value = false
    }
  }

  return { repairBanner, busy, withdraw }
}
