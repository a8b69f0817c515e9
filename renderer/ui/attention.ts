import { nextTick, readonly, ref, watch, type Ref } from 'vue'
import { findEditor, isWriting, roomOnboardingOpen, softwareOnboardingActive } from '../teaching'
import { choosingFile } from './file-choice'

export const isTourOpen = (): boolean => softwareOnboardingActive.value || roomOnboardingOpen.value

/** Matches open dialogs, including those that are hidden while the chat covers their page, and open file pickers. */
const DIALOGS = `dialog, [aria-modal="true"], [${choosingFile}]`
/** Menus and popovers, which close as soon as they lose the focus. */
const MENUS = '[role="menu"], [role="listbox"], [role="dialog"]'

/** Whether a dialog or menu is open, or the user holds the mouse button and may release it over something new. */
const isHandling = () =>
  document.querySelector(`${DIALOGS}, :active`) !== null || !!document.activeElement?.closest(MENUS)

/** One signal for each thing that `useUnasked` shows. It counts even before its dialog is in the document. */
const letIn = new Set<AbortSignal>()

const isEngaged = () => letIn.size > 0 || isTourOpen() || isHandling()

/**
 * Returns true while the user is in a dialog, a menu or a tour, or is writing. Anything that comes unasked must then
 * wait, or may only be offered. If an element is given, only writing inside it counts.
 */
export const isUserOccupied = (within?: Element | null): boolean =>
  isEngaged() || isWriting(within ?? undefined)

/** Whoever stops typing for less than this may go on with the next sentence. */
const PAUSE_MS = 3000

/**
 * Resolves when the user has time for something they didn't ask for. While `mayWrite` returns false, a cursor in a text
 * doesn't count as writing.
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

/** Keeps `hasPressedKey` up to date until `signal` aborts. */
export function noteReturns(signal: AbortSignal): void {
  window.addEventListener('focus', () => (hasPressedKey = false), { signal })
  // Captured, because the chat's text field stops the events of keys that an input method uses.
  window.addEventListener('keydown', () => (hasPressedKey = true), { signal, capture: true })
}

/**
 * Resolves when the user has time for something they brought from another program, such as a room code. A user who has
 * just come back to the window isn't writing yet, wherever the cursor stands. Writing counts from their first key on.
 */
export const userIsBack = (signal: AbortSignal): Promise<void> => userIsFree(signal, () => hasPressedKey)

/**
 * Returns whether to show something that the user didn't ask for. Becomes true when it is wanted and the user has time,
 * and false when it is no longer wanted. `load` runs before the wait for the user, because they may open something else
 * while it loads.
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
 * Returns the text field in which the user is writing on the page, or null. Searches don't count: the page remembers
 * them. With `anywhere`, any field counts, and its text is returned, so that `noteTask` notices further writing.
 */
function findWriting(anywhere: boolean) {
  const part = anywhere ? document.body : document.querySelector('main')
  const editor = part && isWriting(part) ? findEditor() : null
  if (!editor || editor.type === 'search') return null
  return anywhere ? editor.value : editor
}

/** Returns the dialogs and the text that the user would lose with the page. Dialogs that came unasked would stay. */
const findTasks = (anywhere: boolean) =>
  [...(letIn.size > 0 ? [] : findDialogs()), findWriting(anywhere)].filter(Boolean)

/**
 * Called before a request whose answer may come so late that the user has begun something else on the page. The
 * returned function waits until the user has finished that, or until `isWanted` returns false. `anywhere` is for an
 * answer that opens a question, which would also interrupt writing in the chat.
 */
export function noteTask(): (isWanted: () => boolean, anywhere?: boolean) => Promise<void> {
  // The returned function doesn't wait for these tasks, because one of them may last until the request is answered.
  const before = [...findDialogs(), findWriting(false), findWriting(true)]
  return async (isWanted, anywhere = false) => {
    // A dialog that has just been closed, such as a question about the answer, is only removed in the next tick.
    await nextTick()
    while (isWanted() && findTasks(anywhere).some((task) => !before.includes(task)))
      await new Promise((resolve) => setTimeout(resolve, 500))
  }
}
