import { shallowReactive } from 'vue'
import type { ChatState } from './state'

/** Types under this user id. */
export const AI_STEWARD = 0

const TYPING_MS = 5000
const MAX_STEPS = 12

export interface StewardToolStep {
  id: string
  tool: string
  /** Shown while it runs. */
  label: string
  doneLabel: string
  state: 'running' | 'done' | 'error'
}

interface Typist {
  userId: number
  until: number
  timer: ReturnType<typeof setTimeout>
}

/** Who is typing where, and what the AI steward does meanwhile. */
export function createTyping(state: ChatState) {
  const typists = shallowReactive(new Map<number, Typist[]>())
  const toolSteps = shallowReactive(new Map<number, StewardToolStep[]>())
  state.onReset(() => {
    for (const { timer } of [...typists.values()].flat()) clearTimeout(timer)
    typists.clear()
    toolSteps.clear()
  })

  const typistsOf = (id: number) => typists.get(id) ?? []
  const stewardToolSteps = (id: number) => toolSteps.get(id) ?? []

  function applyTyping(id: number, userId: number) {
    const all = typistsOf(id)
    const at = all.findIndex((typist) => typist.userId === userId)
    clearTimeout(all[at]?.timer)
    const timer = setTimeout(() => stopTyping(id, userId), TYPING_MS)
    const typist = { userId, until: Date.now() + TYPING_MS, timer }
    typists.set(id, at < 0 ? [...all, typist] : all.with(at, typist))
  }

  function stopTyping(id: number, userId: number) {
    if (userId === AI_STEWARD) toolSteps.delete(id)
    const stopped = typistsOf(id).find((typist) => typist.userId === userId)
    if (!stopped) return
    clearTimeout(stopped.timer)
    const others = typistsOf(id).filter((typist) => typist !== stopped)
    if (others.length > 0) typists.set(id, others)
    else typists.delete(id)
  }

  // A hidden window's timers come late, so the time decides.
  const typingUsers = (id: number) =>
    typistsOf(id)
      .filter(({ until }) => until > Date.now())
      .map(({ userId }) => userId)

  function applyStewardToolStep(id: number, step: StewardToolStep) {
    const steps = stewardToolSteps(id)
    let at = steps.findIndex((kept) => kept.id === step.id)
    // The same thing done twice in a row is shown once.
    if (at < 0 && steps.at(-1)?.doneLabel === step.doneLabel) at = steps.length - 1
    toolSteps.set(id, at < 0 ? [...steps, step].slice(-MAX_STEPS) : steps.with(at, { ...steps[at], ...step }))
  }

  return { applyTyping, stopTyping, typingUsers, applyStewardToolStep, stewardToolSteps }
}
