import { computed, ref, shallowRef } from 'vue'

/** Makes sure that the user agrees before they sign in. Their action then continues automatically. */
export function useConsentGate() {
  const agreed = ref(false)
  const open = ref(false)
  const pending = shallowRef<() => void>()

  function ask(action?: () => void) {
    pending.value = action
    open.value = true
  }

  function close() {
    const action = pending.value
    pending.value = undefined
    open.value = false
    return action
  }

  return {
    agreed,
    open,
    /** Whether an action is waiting for the answer. False if the user only reads the agreement. */
    waiting: computed(() => pending.value !== undefined),
    withConsent: (action: () => void) => (agreed.value ? action() : ask(action)),
    view: () => ask(),
    accept() {
      agreed.value = true
      close()?.()
    },
    dismiss: () => void close(),
  }
}
