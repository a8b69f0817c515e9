import { shallowReactive } from 'vue'
import type { ChatState } from './state'

/** The user id under which the AI steward types. */
export const AI_STEWARD = 0

const TYPING_MS = 5000
const MAX_STEPS = 12

export interface StewardToolStep {
  id: string
  tool: string
  /** Tells the user what the steward is doing, while this step is running. */
  label: string
  doneLabel: string
  state: 'running' | 'done' | 'error'
}

interface Typist {
  userId: number
  until: number
  timer: ReturnType<typeof setTimeout>
}

/** Keeps track of who is typing in which conversation, and of the AI steward's steps. */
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

  // In a hidden window the timers run late, so `until` decides.
  const typingUsers = (id: number) =>
    typistsOf(id)
      .filter(({ until }) => until > Date.now())
      .map(({ userId }) => userId)

  function applyStewardToolStep(id: number, step: StewardToolStep) {
    const steps = stewardToolSteps(id)
    let at = steps.findIndex((kept) => kept.id === step.id)
    // If two successive steps are the same, they are shown as one.
    if (at < 0 && steps.at(-1)?.doneLabel === step.doneLabel) at = steps.length - 1
    toolSteps.set(id, at < 0 ? [...steps, step].slice(-MAX_STEPS) : steps.with(at, { ...steps[at], ...step }))
  }

  return { applyTyping, stopTyping, typingUsers, applyStewardToolStep, stewardToolSteps }
}
