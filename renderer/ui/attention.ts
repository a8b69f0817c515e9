import { readonly, ref, watch, type Ref } from 'vue'
import { isWriting, roomOnboardingOpen, softwareOnboardingActive } from '../teaching'

export const isTourOpen = (): boolean => softwareOnboardingActive.value || roomOnboardingOpen.value

/** Also one that steps back while the chat covers its part of the page. */
const isDialogThere = () => document.querySelector('dialog, [aria-modal="true"]') !== null

/**
 * The user is in a dialog, in a tour or in the middle of a sentence: what comes unasked waits, or is only offered.
 * With an element, only sentences in there count.
 */
export const isUserOccupied = (within?: Element | null): boolean =>
  isTourOpen() || isDialogThere() || isWriting(within ?? undefined)

/** Resolves when the user has time for what they didn't ask for. */
export async function userIsFree(signal: AbortSignal): Promise<void> {
  while (!signal.aborted && isUserOccupied()) await new Promise((resolve) => setTimeout(resolve, 500))
}

/** Whether to show what nobody asked for: from when the user has time for it until it is no longer wanted. */
export function useUnasked(isWanted: () => boolean): Readonly<Ref<boolean>> {
  const shown = ref(false)
  watch(
    isWanted,
    async (wanted, _before, onCleanup) => {
      const end = new AbortController()
      onCleanup(() => end.abort())
      shown.value = false
      if (wanted) await userIsFree(end.signal)
      if (!end.signal.aborted) shown.value = wanted
    },
    { immediate: true },
  )
  return readonly(shown)
}
