import { shallowRef, type ShallowRef } from 'vue'

interface NoticeAction {
  label: string
  run: () => void
}

export interface TransientNotice {
  /** Grows with every new notice of a slot; a repeat keeps it. */
  id: number
  text: string
  tone: 'error' | 'success' | 'info'
  action?: NoticeAction
}

interface NoticeOptions {
  tone?: TransientNotice['tone']
  action?: NoticeAction
  /** Milliseconds. */
  duration?: number
}

export interface NoticeSlot {
  current: Readonly<ShallowRef<TransientNotice | null>>
  show: (text: string, options?: NoticeOptions) => void
  dismiss: () => void
  pause: () => void
  resume: () => void
  runAction: () => void
}

const PLAIN_MS = 4000
const WITH_ACTION_MS = 8000
const AFTER_PAUSE_MS = 1500

/** One place for one short message that goes away by itself. Show it with `NoticeToast`. */
export function useTransientNotice(): NoticeSlot {
  const current = shallowRef<TransientNotice | null>(null)
  let lastId = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let remaining = 0
  let startedAt = 0
  let paused = false

  function countDown(duration: number) {
    clearTimeout(timer)
    remaining = duration
    startedAt = Date.now()
    if (!paused) timer = setTimeout(dismiss, duration)
  }

  function show(text: string, { tone = 'error', action, duration }: NoticeOptions = {}) {
    if (!text) return
    const repeat = current.value?.text === text && current.value.tone === tone
    if (!repeat) current.value = { id: ++lastId, text, tone, action }
    countDown(duration ?? (action ? WITH_ACTION_MS : PLAIN_MS))
  }

  function dismiss() {
    clearTimeout(timer)
    paused = false
    current.value = null
  }

  function pause() {
    if (!current.value || paused) return
    paused = true
    clearTimeout(timer)
    remaining = Math.max(0, remaining - (Date.now() - startedAt))
  }

  function resume() {
    if (!current.value || !paused) return
    paused = false
    countDown(Math.max(remaining, AFTER_PAUSE_MS))
  }

  function runAction() {
    const action = current.value?.action
    // First away with this one: the action may show the next.
    dismiss()
    action?.run()
  }

  return { current, show, dismiss, pause, resume, runAction }
}
