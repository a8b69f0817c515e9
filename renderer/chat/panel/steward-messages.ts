import type { ChatMessage } from '@vostrala/api/records/chat'
import { traitsOf } from '../model'

export interface ToolStepLine {
  label: string
  state: 'running' | 'done' | 'error'
}

/** Whether the message speaks for the club, whoever sent it. */
export function showsAsSteward(message: ChatMessage, inServiceConversation: boolean): boolean {
  if (traitsOf(message.kind).speaker === 'steward') return true
  return Boolean(message.sender_is_steward) && (!message.sender_user_id || inServiceConversation)
}

export function clubOfMessage(message: ChatMessage, otherwise: number): number {
  const id = message.payload?.club_id
  return typeof id === 'number' && Number.isFinite(id) && id > 0 ? id : otherwise
}

const isText = (message: ChatMessage) => message.kind === 'text' && !message.revoked_at

export const isRepairRequest = (message: ChatMessage): boolean =>
  isText(message) && message.payload?.network_repair === 'auth'

/** What the steward did before it wrote this answer. */
export function toolStepsOf(message: ChatMessage): ToolStepLine[] {
  const steps = message.payload?.tool_steps
  if (!isText(message) || !message.sender_is_steward || !Array.isArray(steps)) return []
  return steps.flatMap((step: { label?: unknown; ok?: unknown } | null) =>
    typeof step?.label === 'string' && step.label.trim()
      ? [{ label: step.label, state: step.ok === false ? 'error' : 'done' }]
      : [],
  )
}
