import { watch } from 'vue'
import { roomOnboardingOpen, softwareOnboardingActive } from '../teaching'
import { windowVisible } from '../ui'

export const isTourOpen = (): boolean => softwareOnboardingActive.value || roomOnboardingOpen.value

/** What comes unasked waits while the user is in a dialog or a tour. */
export const isUserOccupied = (): boolean =>
  isTourOpen() ||
  document.querySelector('dialog[open], .room-onboarding-coach, .software-teaching-main') !== null

/** Runs the task every `intervalMs` while it is wanted and the window is shown, until the caller's scope ends. */
export function repeatWhile(isWanted: () => boolean, task: () => unknown, intervalMs: number): void {
  watch(
    () => isWanted() && windowVisible.value,
    (wanted, _before, onCleanup) => {
      if (!wanted) return
      const timer = setInterval(task, intervalMs)
      onCleanup(() => clearInterval(timer))
    },
    { immediate: true },
  )
}
