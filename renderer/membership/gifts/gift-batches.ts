import type { GiftCode, GiftCodeBatch } from '@vostrala/api/records/commerce'
import { computed, reactive, ref, shallowRef } from 'vue'
import { api } from '../../core/api'
import { failureText } from '../../ui'
import { findGiftCodeBatch } from './gift-codes'

const FAILED = '加载失败，请重试'

interface OpenBatch {
  batch: GiftCodeBatch
  /** Undefined while the codes are loading, and if that has failed. */
  codes?: GiftCode[]
  error?: string
}

/** Lists the gift codes that the user has bought, by batch. The batch of `orderNo` opens by itself. */
export function useGiftBatches(orderNo?: string) {
  const batches = shallowRef<GiftCodeBatch[]>([])
  const total = ref(0)
  const loading = ref(false)
  const error = ref('')
  const open = shallowRef<OpenBatch | null>(null)
  let page = 0

  const hasMore = computed(() => batches.value.length < total.value)

  async function whileLoading<T>(work: () => Promise<T>): Promise<T | undefined> {
    if (loading.value) return
    loading.value = true
    error.value = ''
    try {
      return await work()
    } catch (failure) {
      error.value = failureText(failure, FAILED)
    } finally {
      loading.value = false
    }
  }

  const loadMoreBatches = () =>
    whileLoading(async () => {
      const reply = await api.listMyGiftCodes(page + 1)
      // If codes were bought since the last page was loaded, this page repeats batches that are already listed.
      const fresh = reply.items.filter(({ id }) => !batches.value.some((held) => held.id === id))
      batches.value = [...batches.value, ...fresh]
      total.value = reply.total
      page = reply.page
    })

  async function openBatch(batch: GiftCodeBatch) {
    const waiting = { batch }
    open.value = waiting
    const outcome = await api.getGiftCode(batch.id).then(
      ({ codes }) => ({ codes }),
      (failure: unknown) => ({ error: failureText(failure, FAILED) }),
    )
    if (open.value === waiting) open.value = { batch, ...outcome }
  }

  async function start() {
    await loadMoreBatches()
    if (!orderNo) return
    let batch = batches.value.find(({ order_no }) => order_no === orderNo)
    if (!batch && hasMore.value) batch = await whileLoading(() => findGiftCodeBatch(orderNo, page + 1))
    if (batch && !open.value) await openBatch(batch)
  }
  void start()

  const backToList = () => void (open.value = null)
  return reactive({ batches, hasMore, loading, error, open, start, loadMoreBatches, openBatch, backToList })
}
