import type { Conversation } from '@vostrala/api/records/chat'
import { shallowReactive } from 'vue'
import { isServiceSteward } from '../model'
import type { ChatState } from './state'

export type Presence = ReturnType<typeof createPresence>

/** Whether the members whom the user serves are online. The latest request decides, not the latest answer. */
export function createPresence(state: ChatState) {
  const members = shallowReactive(new Map<number, { revision: number; online?: boolean }>())
  let revisions = 0
  let resetFloor = 0

  function resetPresence() {
    resetFloor = ++revisions
    members.clear()
  }
  state.onReset(resetPresence)

  function beginServicePresenceSnapshot() {
    const revision = ++revisions
    return (rows: readonly Conversation[]) => {
      if (revision < resetFloor) return
      for (const { service_member_user_id: member, service_member_online } of rows.filter(isServiceSteward))
        if ((members.get(member)?.revision ?? 0) <= revision)
          members.set(member, { revision, online: service_member_online })
    }
  }

  return {
    resetPresence,
    beginServicePresenceSnapshot,
    applyServicePresence: (memberId: number, online: boolean) =>
      void members.set(memberId, { revision: ++revisions, online }),
    serviceMemberOnline: (conversation: Conversation): boolean | undefined =>
      isServiceSteward(conversation) ? members.get(conversation.service_member_user_id)?.online : undefined,
  }
}
