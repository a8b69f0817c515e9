import { computed, ref, shallowRef } from 'vue'

/** Nobody is signed in before they have agreed; what they wanted goes on by itself once they do. */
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
    /** An action waits for the answer, as opposed to a user who only reads. */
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
