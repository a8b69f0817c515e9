import { nextTick, readonly, ref, watch, type Ref } from 'vue'
import { findEditor, isWriting, roomOnboardingOpen, softwareOnboardingActive } from '../teaching'
import { choosingFile } from './file-choice'

export const isTourOpen = (): boolean => softwareOnboardingActive.value || roomOnboardingOpen.value

/** Open dialogs, also one that is hidden while the chat covers its page, and the system's file picker. */
const DIALOGS = `dialog, [aria-modal="true"], [${choosingFile}]`
/** Menus and popovers, which close as soon as they lose the focus. */
const MENUS = '[role="menu"], [role="listbox"], [role="dialog"]'

/** The user has a dialog or menu open, or holds a button down and would let it go over whatever appears. */
const isHandling = () =>
  document.querySelector(`${DIALOGS}, :active`) !== null || !!document.activeElement?.closest(MENUS)

/** What has come unasked and has the user's time now. Its dialog may not be there yet. */
const letIn = new Set<AbortSignal>()

const isEngaged = () => letIn.size > 0 || isTourOpen() || isHandling()

/**
 * The user is in a dialog, a menu or a tour, or in the middle of a sentence: what comes unasked waits, or is only
 * offered. With an element, only sentences in there count.
 */
export const isUserOccupied = (within?: Element | null): boolean =>
  isEngaged() || isWriting(within ?? undefined)

/** Whoever stops typing for less than this may go on with the next sentence. */
const PAUSE_MS = 3000

/**
 * Resolves when the user has time for what they didn't ask for. While `mayWrite` says no, the cursor behind some words
 * is no sentence that goes on.
 */
async function userIsFree(signal: AbortSignal, mayWrite = () => true): Promise<void> {
  let lastBusy = Date.now()
  while (!signal.aborted) {
    const writes = mayWrite()
    if (isEngaged() || (writes && isWriting())) lastBusy = Date.now()
    else if (!writes || !findEditor() || Date.now() - lastBusy >= PAUSE_MS) return
    await new Promise((resolve) => setTimeout(resolve, 500))
  }
}

/** Whether the user has pressed a key since they came back to the window. */
let hasPressedKey = false

/** Keeps what `userIsBack` goes by. */
export function noteReturns(signal: AbortSignal): void {
  window.addEventListener('focus', () => (hasPressedKey = false), { signal })
  // Captured, since a text field keeps the keys of an input method to itself.
  window.addEventListener('keydown', () => (hasPressedKey = true), { signal, capture: true })
}

/**
 * Resolves when the user has time for what they have brought from another program. Who has just come back is not in
 * the middle of a sentence, wherever the cursor stands; from their first key on it waits like anything else.
 */
export const userIsBack = (signal: AbortSignal): Promise<void> => userIsFree(signal, () => hasPressedKey)

/**
 * Whether to show what nobody asked for: from when the user has time for it until it is no longer wanted.
 * What must be loaded for it is loaded before, since the user may open something else meanwhile.
 */
export function useUnasked(
  isWanted: () => boolean,
  load?: () => Promise<unknown>,
  mayWrite?: () => boolean,
): Readonly<Ref<boolean>> {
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
      await userIsFree(end.signal, mayWrite)
      if (end.signal.aborted) return
      letIn.add(end.signal)
      shown.value = true
    },
    { immediate: true },
  )
  return readonly(shown)
}

const findDialogs = () => [...document.querySelectorAll('dialog')]

/**
 * The field on the page in which the cursor stands behind words. Those of a search are remembered. From `anywhere` it is
 * the words themselves: a question must not open over a sentence that was begun before and goes on.
 */
function findWriting(anywhere: boolean) {
  const part = anywhere ? document.body : document.querySelector('main')
  const editor = part && isWriting(part) ? findEditor() : null
  if (!editor || editor.type === 'search') return null
  return anywhere ? editor.value : editor
}

/** What the user is at, and what would go with the page. What has come unasked belongs to the frame, and stays. */
const findTasks = (anywhere: boolean) =>
  [...(letIn.size > 0 ? [] : findDialogs()), findWriting(anywhere)].filter(Boolean)

/**
 * For an answer that may come so late that the user has begun something else on the page. What this returns waits until
 * they have ended that, or no longer want the answer. A question also waits for words `anywhere`, since it takes the
 * cursor from the chat, too.
 */
export function noteTask(): (isWanted: () => boolean, anywhere?: boolean) => Promise<void> {
  // One of these may itself wait for the answer.
  const before = [...findDialogs(), findWriting(false), findWriting(true)]
  return async (isWanted, anywhere = false) => {
    // A question that belongs to the answer has just been closed.
    await nextTick()
    while (isWanted() && findTasks(anywhere).some((task) => !before.includes(task)))
      await new Promise((resolve) => setTimeout(resolve, 500))
  }
}
