import { readonly, ref, type Ref } from 'vue'

const epoch = ref(0)
const resets: (() => void)[] = []
let lifetime = new AbortController()

/** Raised at every sign-in, sign-out and account switch; an answer of an older epoch is dropped. */
export const accountEpoch = readonly(epoch)

/** Aborted when the signed-in account goes; waits that belong to the account end with it. */
export const accountSignal = (): AbortSignal => lifetime.signal

/** Whatever belongs to the signed-in account registers here how it is emptied. */
export function onAccountReset(reset: () => void): void {
  resets.push(reset)
}

/** State of the signed-in account. The next one finds it as new, without anybody having to remember that. */
export function accountState<T>(make: () => T): Ref<T> {
  const state = ref(make()) as Ref<T>
  onAccountReset(() => (state.value = make()))
  return state
}

export function raiseAccountEpoch(): void {
  const ended = lifetime
  // First, so that what begins as soon as the epoch rises belongs to the next account.
  lifetime = new AbortController()
  epoch.value += 1
  ended.abort()
}

export function runAccountResets(): void {
  for (const reset of resets) {
    try {
      reset()
    } catch (error) {
      // One failing reset must not leave the others' data to the next account.
      console.error('[data] 账号数据清理失败', error)
    }
  }
}
