import { readonly, ref } from 'vue'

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

export function raiseAccountEpoch(): void {
  epoch.value += 1
  lifetime.abort()
  lifetime = new AbortController()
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
