import type { RoomMember } from '@vostrala/api/records/rooms'
import { ref, shallowRef, watch } from 'vue'
import { api } from '../../core/api'
import { diagnosticsVisible } from '../../core/diagnostics-mode'
import { displayName } from '../../people'
import { useCopied } from '../../ui'
import type { RoomPage } from './room-page'

type MemberAction = 'kick' | 'transfer'

/** What the user can do with a member. */
export function useMemberActions(page: RoomPage) {
  const viewingPlayer = ref(0)
  const memberBusy = ref<number | null>(null)
  const memberConfirm = shallowRef<{ kind: MemberAction; member: RoomMember } | null>(null)
  const testingMember = shallowRef<{ id: number; ip: string; name: string } | null>(null)
  const { mark: copiedIp, copy } = useCopied<number>()

  watch(page.isActiveHere, () => (testingMember.value = null))

  /** Throws the server's refusal, which the confirmation dialog shows. */
  async function runMemberAction(action: MemberAction, { user_id: userId }: RoomMember, ban = false) {
    const id = page.roomId
    memberBusy.value = userId
    try {
      page.showAnswer(
        await (action === 'kick' ? api.kickRoomMember(id, userId, ban) : api.transferRoomHost(id, userId)),
      )
    } finally {
      memberBusy.value = null
    }
  }

  async function copyMemberIp({ user_id, virtual_ip }: RoomMember) {
    if (!virtual_ip) return
    await copy(virtual_ip, user_id).catch(page.notice.attempt('复制失败，请重试'))
  }

  const canTestMember = ({ user_id, virtual_ip }: RoomMember): boolean =>
    diagnosticsVisible.value &&
    page.isActiveHere.value &&
    page.connected.value &&
    Boolean(virtual_ip) &&
    user_id !== page.session.value?.id &&
    !testingMember.value

  function testMember(member: RoomMember) {
    if (!canTestMember(member)) return
    testingMember.value = { id: member.user_id, ip: member.virtual_ip!, name: displayName(member.user_id) }
  }

  return {
    viewingPlayer,
    memberBusy,
    memberConfirm,
    runMemberAction,
    copiedIp,
    copyMemberIp,
    testingMember,
    canTestMember,
    testMember,
  }
}
