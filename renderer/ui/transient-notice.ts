import { ApiError } from '@vostrala/api/error'
import { computed, shallowRef, watch, type ComputedRef } from 'vue'
import { failureText } from '../core/failure-text'
import { ConnectionError, NoAnswerError } from '../core/request/epoch'

interface NoticeAction {
  label: string
  run: () => void
}

export interface TransientNotice {
  /** Grows with every new notice of a slot; a repeat keeps it. */
  id: number
  text: string
  /** An error is what the user asked for and didn't get; a warning is other bad news. */
  tone: 'error' | 'warning' | 'success' | 'info'
  action?: NoticeAction
  /** What it speaks of: the next word about that takes its place. */
  about?: string | symbol
}

export const noticeLooks = {
  error: { icon: 'alert', tone: 'danger', role: 'alert' },
  warning: { icon: 'alert', tone: 'warning', role: 'alert' },
  success: { icon: 'check', tone: 'success', role: 'status' },
  info: { icon: 'info', tone: 'info', role: 'status' },
} as const

interface NoticeOptions extends Partial<Pick<TransientNotice, 'tone' | 'action' | 'about'>> {
  /** Milliseconds, for a notice that goes by itself. */
  duration?: number
  /** Stays until the user closes it. Errors and warnings do so anyway. */
  stays?: boolean
}

export interface NoticeSlot {
  /** The newest first. */
  notices: ComputedRef<readonly TransientNotice[]>
  /** The newest, for places that have room for one. */
  current: ComputedRef<TransientNotice | null>
  show: (text: string, options?: NoticeOptions) => void
  /** Call it before an action: it removes the notice of the last failure, and returns what shows the next one. */
  attempt: (otherwise: string, action?: NoticeAction) => (failure: unknown) => void
  /** Tells the bad news that stands in the page's state, for as long as it stands there. */
  follow: (text: () => string, action?: NoticeAction) => void
  /** What was said about this is no longer so. */
  withdraw: (about: string | symbol) => void
  /** Without an id all of them. */
  dismiss: (id?: number) => void
  pause: () => void
  resume: () => void
  runAction: (id: number) => void
}

const PLAIN_MS = 4000
const WITH_ACTION_MS = 8000
const AFTER_PAUSE_MS = 1500

/** What the line's own failures say fits everything that was tried, and the user may come back to it an hour later. */
function noticeText(failure: unknown, otherwise: string): string {
  const text = failureText(failure, otherwise)
  const byGateway = failure instanceof ApiError && failure.code === 'unknown' && failure.status >= 502
  const ofTheLine = byGateway || failure instanceof NoAnswerError || failure instanceof ConnectionError
  return ofTheLine && text !== otherwise ? `${otherwise.replace(/，请重试$/, '')}：${text}` : text
}

/**
 * A place for short messages. Bad news waits for a user who looks elsewhere, such as at a game: it stays until it is
 * closed or outdated, or the oldest of more than `mostKept`. Of the rest there is one at a time, and it goes by itself.
 * Show them with `NoticeToast`.
 */
export function useTransientNotice(mostKept = 3): NoticeSlot {
  const kept = shallowRef<readonly TransientNotice[]>([])
  const passing = shallowRef<TransientNotice | null>(null)
  const notices = computed(() =>
    (passing.value ? [passing.value, ...kept.value] : kept.value).toSorted((one, other) => other.id - one.id),
  )
  let lastId = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let remaining = 0
  let startedAt = 0
  let paused = false

  function endPassing() {
    clearTimeout(timer)
    paused = false
    passing.value = null
  }

  function countDown(duration: number) {
    clearTimeout(timer)
    remaining = duration
    startedAt = Date.now()
    if (!paused) timer = setTimeout(endPassing, duration)
  }

  function remove(outdated: (notice: TransientNotice) => boolean) {
    if (passing.value && outdated(passing.value)) endPassing()
    if (kept.value.some(outdated)) kept.value = kept.value.filter((notice) => !outdated(notice))
  }

  function withdraw(about: string | symbol) {
    remove((notice) => notice.about === about)
  }

  function show(text: string, { tone = 'error', action, about, duration, ...options }: NoticeOptions = {}) {
    if (!text) return
    const { stays = tone === 'error' || tone === 'warning' } = options
    if (!notices.value.some((notice) => notice.text === text && notice.tone === tone)) {
      if (about !== undefined) withdraw(about)
      const notice = { id: ++lastId, text, tone, action, about }
      if (stays) kept.value = [notice, ...kept.value].slice(0, mostKept)
      else passing.value = notice
    }
    if (!stays) countDown(duration ?? (action ? WITH_ACTION_MS : PLAIN_MS))
  }

  function attempt(otherwise: string, action?: NoticeAction) {
    withdraw(otherwise)
    return (failure: unknown) => show(noticeText(failure, otherwise), { about: otherwise, action })
  }

  function follow(text: () => string, action?: NoticeAction) {
    const about = Symbol('followed text')
    // At once: the same failure twice is cleared in between, and would else pass for no change.
    watch(text, (now) => (now ? show(now, { about, action }) : withdraw(about)), {
      immediate: true,
      flush: 'sync',
    })
  }

  function pause() {
    if (!passing.value || paused) return
    paused = true
    clearTimeout(timer)
    remaining = Math.max(0, remaining - (Date.now() - startedAt))
  }

  function resume() {
    if (!passing.value || !paused) return
    paused = false
    countDown(Math.max(remaining, AFTER_PAUSE_MS))
  }

  function runAction(id: number) {
    const action = notices.value.find((notice) => notice.id === id)?.action
    // First away with this one: the action may show the next.
    dismiss(id)
    action?.run()
  }

  function dismiss(id?: number) {
    remove((notice) => id === undefined || notice.id === id)
  }

  return {
    notices,
    current: computed(() => notices.value[0] ?? null),
    show,
    attempt,
    follow,
    withdraw,
    dismiss,
    pause,
    resume,
    runAction,
  }
}
