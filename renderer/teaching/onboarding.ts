import { readonly, ref, watch, type Ref } from 'vue'
import { canShowGuide, claimGuide, markGuideShown, releaseGuide, type GuideOwner } from './guide'
import { isDialogOpen, observePage } from './open-dialogs'
import { isWriting } from './writing'

export interface Onboarding {
  open: Readonly<Ref<boolean>>
  /** Opens the tour, even if the user has seen it before. Returns false if another is open or nobody is signed in. */
  start(userId: number | undefined): boolean
  /** Whether the tour may open by itself: the user hasn't seen it, nor any guide since the page was loaded. */
  isNewTo(userId: number): boolean
  /** Closes the tour and remembers that the user has seen it. */
  finish(completed?: boolean): void
}

/** The state that each tour needs: whether it is open, and, in local storage, which users have seen it. */
export function createOnboarding(owner: GuideOwner, storagePrefix: string): Onboarding {
  const open = ref(false)
  let shownTo: number | undefined

  function recordOf(userId: number) {
    try {
      return localStorage.getItem(storagePrefix + userId)
    } catch {
      return null
    }
  }

  return {
    open: readonly(open),
    start(userId) {
      if (!Number.isSafeInteger(userId) || userId! <= 0 || !claimGuide(owner)) return false
      shownTo = userId
      markGuideShown(userId!)
      return (open.value = true)
    },
    isNewTo: (userId) => canShowGuide(userId) && !['seen', 'completed'].includes(recordOf(userId) ?? ''),
    finish(completed = false) {
      if (shownTo !== undefined) {
        try {
          localStorage.setItem(storagePrefix + shownTo, completed ? 'completed' : 'seen')
        } catch {
          // If this can't be stored, the tour is offered again after the next start. It must still close now.
        }
      }
      shownTo = undefined
      open.value = false
      releaseGuide(owner)
    },
  }
}

/**
 * Offers a tour to a user who hasn't seen it, as soon as the caller allows it, no dialog is open, nobody is writing and
 * the page hasn't changed for a while. Ends with the caller's scope.
 */
export function offerWhenQuiet(
  { isNewTo }: Onboarding,
  offer: {
    userId: () => number | undefined
    mayStart: () => boolean
    quietMs: number
    start: (userId: number) => void
  },
): void {
  watch(
    () => {
      const userId = offer.userId()
      return userId && offer.mayStart() && isNewTo(userId) ? userId : undefined
    },
    (userId, _before, onCleanup) => {
      if (!userId) return
      let timer = 0
      function countDown() {
        clearTimeout(timer)
        // If a dialog is open now, the tour waits: closing the dialog changes the page and restarts the countdown.
        const startIfFree = () => !isDialogOpen() && !isWriting() && offer.start(userId!)
        timer = window.setTimeout(startIfFree, offer.quietMs)
      }
      const stopObserving = observePage(countDown)
      onCleanup(() => {
        stopObserving()
        clearTimeout(timer)
      })
      countDown()
    },
    { immediate: true, flush: 'post' },
  )
}
