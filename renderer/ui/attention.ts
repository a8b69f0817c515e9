import { nextTick, readonly, ref, watch, type Ref } from 'vue'
import { findEditor, isWriting, roomOnboardingOpen, softwareOnboardingActive } from '../teaching'
import { choosingFile } from './file-choice'

export const isTourOpen = (): boolean => softwareOnboardingActive.value || roomOnboardingOpen.value

/** Also one that steps back while the chat covers its part of the page, and the system's own for files. */
const DIALOGS = `dialog, [aria-modal="true"], [${choosingFile}]`
/** They close as soon as the focus is taken from them. */
const MENUS = '[role="menu"], [role="listbox"], [role="dialog"]'

/** They have something open, or press or drag something: that would land on what comes. */
const isHandling = () =>
  document.querySelector(`${DIALOGS}, :active`) !== null || !!document.activeElement?.closest(MENUS)

/** What has come unasked and has the user's time now. Its dialog may not be there yet. */
const letIn = new Set<AbortSignal>()

/**
 * The user is in a dialog, a menu or a tour, or in the middle of a sentence: what comes unasked waits, or is only
 * offered. With an element, only sentences in there count.
 */
export const isUserOccupied = (within?: Element | null): boolean =>
  letIn.size > 0 || isTourOpen() || isHandling() || isWriting(within ?? undefined)

/** So soon after a sentence the next one may follow. */
const PAUSE_MS = 3000

/** Resolves when the user has time for what they didn't ask for. */
export async function userIsFree(signal: AbortSignal): Promise<void> {
  let lastBusy = Date.now()
  while (!signal.aborted) {
    if (isUserOccupied()) lastBusy = Date.now()
    else if (!findEditor() || Date.now() - lastBusy >= PAUSE_MS) return
    await new Promise((resolve) => setTimeout(resolve, 500))
  }
}

/**
 * Whether to show what nobody asked for: from when the user has time for it until it is no longer wanted.
 * What must be loaded for it is loaded before, since the user may open something else meanwhile.
 */
export function useUnasked(isWanted: () => boolean, load?: () => Promise<unknown>): Readonly<Ref<boolean>> {
  const shown = ref(false)
  watch(
    isWanted,
    async (wanted, _before, onCleanup) => {
      const end = new AbortController()
      onCleanup(() => {
        end.abort()
        letIn.delete(end.signal)
      })
      shown.value = false
      if (!wanted) return
      await load?.().catch(() => {})
      await userIsFree(end.signal)
      if (end.signal.aborted) return
      letIn.add(end.signal)
      shown.value = true
    },
    { immediate: true },
  )
  return readonly(shown)
}

const findDialogs = () => [...document.querySelectorAll('dialog')]

/** The words on the page behind which the cursor stands. Those of a search are remembered. */
function findWriting() {
  const main = document.querySelector('main')
  const editor = main && isWriting(main) ? findEditor() : null
  return editor?.type === 'search' ? null : editor
}

/** What the user is at, and what would go with the page. What has come unasked belongs to the frame, and stays. */
const findTasks = () => [...(letIn.size > 0 ? [] : findDialogs()), findWriting()].filter(Boolean)

/**
 * For an answer that may come so late that the user has begun something else on the page. What this returns waits until
 * they have ended that, or no longer want the answer.
 */
export function noteTask(): (isWanted: () => boolean) => Promise<void> {
  // One of these may itself wait for the answer.
  const before = [...findDialogs(), findWriting()]
  return async (isWanted) => {
    // A question that belongs to the answer has just been closed.
    await nextTick()
    while (isWanted() && findTasks().some((task) => !before.includes(task)))
      await new Promise((resolve) => setTimeout(resolve, 500))
  }
}
