import { ApiError } from '@vostrala/api/error'
import { computed, shallowRef, watch, type ComputedRef } from 'vue'
import { failureText } from '../core/failure-text'
import { ConnectionError, NoAnswerError } from '../core/request/epoch'

interface NoticeAction {
  label: string
  run: () => void
}

export interface TransientNotice {
  /** Higher for each new notice of a slot. A repeated notice keeps its id. */
  id: number
  text: string
  /** `error` means that something the user asked for has failed. `warning` is for other bad news. */
  tone: 'error' | 'warning' | 'success' | 'info'
  action?: NoticeAction
  /** The subject of the notice. The next notice with the same subject replaces it. */
  about?: string | symbol
}

export const noticeLooks = {
  error: { icon: 'alert', tone: 'danger', role: 'alert' },
  warning: { icon: 'alert', tone: 'warning', role: 'alert' },
  success: { icon: 'check', tone: 'success', role: 'status' },
  info: { icon: 'info', tone: 'info', role: 'status' },
} as const

interface NoticeOptions extends Partial<Pick<TransientNotice, 'tone' | 'action' | 'about'>> {
  /** Time in milliseconds until a notice disappears by itself. */
  duration?: number
  /** Stays until the user closes it. Errors and warnings do so anyway. */
  stays?: boolean
}

export interface NoticeSlot {
  /** The newest first. */
  notices: ComputedRef<readonly TransientNotice[]>
  /** The newest notice, for places that can only show one. */
  current: ComputedRef<TransientNotice | null>
  show: (text: string, options?: NoticeOptions) => void
  /** Called before an action: removes the last failure's notice. Returns a function that shows the next failure. */
  attempt: (otherwise: string, action?: NoticeAction) => (failure: unknown) => void
  /** Shows the failure that `text` returns, and removes it as soon as `text` returns ''. */
  follow: (text: () => string, action?: NoticeAction) => void
  /** Removes the notice about this subject, because it is no longer true. */
  withdraw: (about: string | symbol) => void
  /** Removes one notice, or all of them if no id is given. */
  dismiss: (id?: number) => void
  pause: () => void
  resume: () => void
  runAction: (id: number) => void
}

const PLAIN_MS = 4000
const WITH_ACTION_MS = 8000
const AFTER_PAUSE_MS = 1500

/** Connection errors don't say what failed, and may be read an hour later. `otherwise` is put before them. */
function noticeText(failure: unknown, otherwise: string): string {
  const text = failureText(failure, otherwise)
  const byGateway = failure instanceof ApiError && failure.code === 'unknown' && failure.status >= 502
  const ofTheLine = byGateway || failure instanceof NoAnswerError || failure instanceof ConnectionError
  return ofTheLine && text !== otherwise ? `${otherwise.replace(/，请重试$/, '')}：${text}` : text
}

/**
 * A place for short messages, which `NoticeToast` shows. Errors and warnings stay until they are closed or outdated,
 * because the user may be looking elsewhere, such as at a game. Only the newest `mostKept` of them are kept. Other
 * notices are shown one at a time and disappear by themselves.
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
    // Between two equal failures the text is empty for a moment. Without `sync`, the watcher wouldn't see a change.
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
    // The notice is removed first, because its action may show the next one.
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
