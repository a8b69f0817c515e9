import { ApiError } from '@vostrala/api/error'
import { isAbort } from '@vostrala/obs'
import { ref } from 'vue'
import { api, isClubStaffConfirmationRequired } from '../../core/api'
import { isMembershipUsable } from '../../core/club-membership'
import { useLatest } from '../../core/data'
import { useSession } from '../../core/session'
import { joinFailureText } from './entry'
import { joinRoomWithPassword } from './join'
import {
  followPrompt,
  membershipPrompt,
  membershipToPasswordPrompt,
  membershipToStaffConfirm,
  resolveMembershipPrompt,
  type GateAnswer,
} from './prompts'

/** From a membership that was just bought to the seat: offer → synchronising → joining → answered or failed. */
export function useMembershipJoin() {
  const prompt = followPrompt(membershipPrompt)
  const { myClubs } = useSession()
  const activated = ref(false)
  const syncing = ref(false)
  const joining = ref(false)
  const failure = ref('')

  const shown = useLatest().begin()
  const isOpen = () => !shown.aborted && membershipPrompt.value === prompt.value
  const isMember = () =>
    isMembershipUsable(myClubs.value.find(({ club_id }) => club_id === prompt.value.clubId))

  function answer(room: GateAnswer) {
    if (isOpen()) resolveMembershipPrompt(room)
  }

  function refused(error: unknown) {
    const message = joinFailureText(error)
    const wrongPassword =
      prompt.value.needsPassword && error instanceof ApiError && error.code === 'forbidden'
    if (isClubStaffConfirmationRequired(error)) membershipToStaffConfirm(prompt.value, message)
    else if (wrongPassword)
      membershipToPasswordPrompt(prompt.value, message, '会员已生效，请重新输入房间密码。')
    else if (isAbort(error)) answer(null)
    else failure.value = message
  }

  async function join() {
    if (!isOpen() || joining.value) return
    const { room, needsPassword, password = '' } = prompt.value
    if (needsPassword && !password) return membershipToPasswordPrompt(prompt.value)
    joining.value = true
    failure.value = ''
    try {
      answer(await joinRoomWithPassword(room.id, password, isOpen))
    } catch (error) {
      if (isOpen()) refused(error)
    } finally {
      joining.value = false
    }
  }

  async function synchronise() {
    if (shown.aborted || syncing.value) return
    activated.value = true
    syncing.value = true
    // Without an answer the dialog says that the membership doesn't show yet, and offers to ask again.
    if (!isMember()) await api.refreshMe().catch(() => {})
    if (isMember()) await join()
    syncing.value = false
  }

  return { prompt, activated, syncing, joining, failure, answer, join, synchronise }
}
