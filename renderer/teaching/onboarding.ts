import { readonly, ref, watch, type Ref } from 'vue'
import { canShowGuide, claimGuide, markGuideShown, releaseGuide, type GuideOwner } from './guide'
import { isDialogOpen, observePage } from './open-dialogs'
import { isWriting } from './writing'

export interface Onboarding {
  open: Readonly<Ref<boolean>>
  /** Opens it, also for who has seen it before. False when it can't: another one is open, or nobody is signed in. */
  start(userId: number | undefined): boolean
  /** Nothing speaks against offering it unasked. */
  isNewTo(userId: number): boolean
  /** Closes it and remembers that its user has met it. */
  finish(completed?: boolean): void
}

/** What both tours have alike: for whom one is open, and who has met it, which outlasts the page. */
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
          // Offered once more after the next start, which is no reason to keep it open.
        }
      }
      shownTo = undefined
      open.value = false
      releaseGuide(owner)
    },
  }
}

/**
 * Offers a tour to a user who hasn't met it, as soon as the caller allows it, no dialog is open, nobody is writing and
 * the page has stood still for a while. Ends with the caller's scope.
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
        // The dialog's end is a change of the page, and counts down anew.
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
