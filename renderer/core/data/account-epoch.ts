import { readonly, ref, type Ref } from 'vue'

const epoch = ref(0)
const resets: (() => void)[] = []
let lifetime = new AbortController()

/** Raised at every sign-in, sign-out and account switch; an answer of an older epoch is dropped. */
export const accountEpoch = readonly(epoch)

/** Returns a signal that is aborted when the signed-in account changes, so that waits on behalf of the account end. */
export const accountSignal = (): AbortSignal => lifetime.signal

/** Registers a function that clears data of the signed-in account. It is called at each account change. */
export function onAccountReset(reset: () => void): void {
  resets.push(reset)
}

/** Returns a ref for data of the signed-in account. At each account change the ref is set to a new `make()`. */
export function accountState<T>(make: () => T): Ref<T> {
  const state = ref(make()) as Ref<T>
  onAccountReset(() => (state.value = make()))
  return state
}

export function raiseAccountEpoch(): void {
  const ended = lifetime
  // Replaced before `epoch` rises: watchers of `epoch` may start work for the next account, which needs the new signal.
  lifetime = new AbortController()
  epoch.value += 1
  ended.abort()
}

export function runAccountResets(): void {
  for (const reset of resets) {
    try {
      reset()
    } catch (error) {
      // The other resets must still run. Otherwise their data would stay visible to the next account.
      console.error('[data] 账号数据清理失败', error)
    }
  }
}
