import { defineStore } from 'pinia'
import { readonly, ref, shallowRef, watch } from 'vue'
import type { PeerTestReport } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { storeContainer, useLatest } from '../../core/data'
import { inTime } from '../../core/request'
import { useActiveRoom } from '../../seat'
import { failureText } from '../../ui'

/** The helper normally ends the test earlier. This limit frees the dialog, which can't be closed during the test. */
const TEST_MS = 120_000

interface NettestTarget {
  /** The room's id as a decimal text. */
  roomId: string
  peerId: number
  peerIp: string
  /** Only used for display: a member with a new name is still the same target. */
  peerName: string
}

const useStore = defineStore('nettest', () => {
  const { activeRoom } = useActiveRoom()
  const stays = useLatest()
  let stay = stays.begin()
  const entries = new Map<string, ReturnType<typeof createEntry>>()

  function createEntry({ roomId, peerIp }: NettestTarget) {
    const madeIn = stay
    const report = shallowRef<PeerTestReport | null>(null)
    const busy = ref(false)
    const error = ref('')
    const isCurrent = () => !madeIn.aborted && roomId === String(activeRoom.value?.id)

    async function test() {
      if (busy.value || !isCurrent()) return
      busy.value = true
      error.value = ''
      try {
        const result = await inTime(bridge().overlay.testPeer(roomId, peerIp), TEST_MS)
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

    return { report: readonly(report), busy: readonly(busy), error: readonly(error), load, test }
  }

  function forTarget(target: NettestTarget) {
    const key = JSON.stringify([target.roomId, target.peerId, target.peerIp])
    const entry = entries.get(key) ?? createEntry(target)
    entries.set(key, entry)
    return entry
  }

  watch(
    () => activeRoom.value?.id,
    () => {
      stay = stays.begin()
      entries.clear()
    },
    { flush: 'sync' },
  )
  return { forTarget }
})

/** The `nettest` store: the last test of the path to each member, kept while the user stays in the room. */
export const useNettest = () => useStore(storeContainer)
