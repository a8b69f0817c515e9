import { defineStore } from 'pinia'
import { readonly, ref, shallowRef, watch } from 'vue'
import type { PeerTestReport } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { onAccountReset, storeContainer } from '../../core/data'
import { useActiveRoom } from '../../seat'
import { failureText } from '../../ui'

interface NettestTarget {
  /** In decimal. */
  roomId: string
  peerId: number
  peerIp: string
  /** Only shown: a member who is renamed stays the same target. */
  peerName: string
}

const useStore = defineStore('nettest', () => {
  const { activeRoom } = useActiveRoom()
  const entries = new Map<string, ReturnType<typeof createEntry>>()
  let generation = 0

  function createEntry({ roomId, peerIp }: NettestTarget) {
    const madeIn = generation
    const report = shallowRef<PeerTestReport | null>(null)
    const busy = ref(false)
    const error = ref('')
    const isCurrent = () => madeIn === generation && roomId === String(activeRoom.value?.id)

    async function test() {
      if (busy.value || !isCurrent()) return
      busy.value = true
      error.value = ''
      try {
        const result = await bridge().overlay.testPeer(roomId, peerIp)
        if (isCurrent()) report.value = result
      } catch (failure) {
        if (isCurrent()) error.value = failureText(failure, '网络测试失败，请稍后重试')
      } finally {
        busy.value = false
      }
    }

    async function load() {
      if (!report.value) await test()
    }

    function empty() {
      report.value = null
      error.value = ''
    }

    return {
      empty,
      shown: { report: readonly(report), busy: readonly(busy), error: readonly(error), load, test },
    }
  }

  function forTarget(target: NettestTarget) {
    const key = JSON.stringify([target.roomId, target.peerId, target.peerIp])
    const entry = entries.get(key) ?? createEntry(target)
    entries.set(key, entry)
    return entry.shown
  }

  function clear() {
    generation += 1
    for (const entry of entries.values()) entry.empty()
    entries.clear()
  }

  watch(() => activeRoom.value?.id, clear, { flush: 'sync' })
  return { forTarget, clear }
})

/** The `nettest` store: the last test of the path to each member, kept while the user stays in the room. */
export const useNettest = () => useStore(storeContainer)

onAccountReset(() => useNettest().clear())
