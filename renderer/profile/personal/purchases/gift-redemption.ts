import { reactive, ref, shallowRef, watch } from 'vue'
import { useRouter } from 'vue-router'
import { accountEpoch } from '../../../core/data'
import { beginGiftCodeRedemption, type GiftCodeRedemptionTarget } from '../../../membership'

/** Lets the user choose a club for a gift code, and opens that club's page with the code. */
export function useGiftRedemption(onArrival: () => void) {
  const router = useRouter()
  const choice = shallowRef<{ orderNo: string } | { code: string } | null>(null)
  const navigating = ref(false)
  const navigationError = ref('')

  function cancel() {
    choice.value = null
    navigationError.value = ''
  }
  watch(accountEpoch, cancel)

  async function choose(target: GiftCodeRedemptionTarget) {
    if (navigating.value) return
    navigating.value = true
    navigationError.value = ''
    try {
      await beginGiftCodeRedemption(router, target)
      cancel()
      onArrival()
    } catch {
      if (choice.value) navigationError.value = '未能打开目标俱乐部，请重试'
    } finally {
      navigating.value = false
    }
  }

  return reactive({ choice, navigating, navigationError, cancel, choose })
}
