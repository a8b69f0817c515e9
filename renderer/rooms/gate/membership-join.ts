import { ApiError } from '@vostrala/api/error'
import { isAbort } from '@vostrala/obs'
import { computed, ref, watch } from 'vue'
import { api, isClubStaffConfirmationRequired } from '../../core/api'
import { isMembershipUsable } from '../../core/club-membership'
import { useLatest } from '../../core/data'
import { useSession } from '../../core/session'
import { isMembershipArriving, paymentRunning } from '../../membership'
import { joinFailureText } from './entry'
import { joinRoomWithPassword } from './join'
import { membershipGateFromError } from './membership-gate'
import {
  followPrompt,
  membershipPrompt,
  membershipToPasswordPrompt,
  membershipToStaffConfirm,
  resolveMembershipPrompt,
  type GateAnswer,
} from './prompts'

/**
 * Leads from the offer of a membership to the seat: offer → synchronising → joining → answered or failed. If the user
 * gets a membership in another way while the offer is shown, the room is joined too.
 */
export function useMembershipJoin() {
  const prompt = followPrompt(membershipPrompt)
  const { myClubs } = useSession()
  const obtained = ref(false)
  const syncing = ref(false)
  const joining = ref(false)
  const failure = ref('')
  /** True while a payment or redemption is running. It stays true if the offer is removed meanwhile. */
  const offerBusy = ref(false)
  /** Whether a membership of the club was obtained, here or elsewhere. The account may not show it yet. */
  const activated = computed(
    () => obtained.value || (!offerBusy.value && isMembershipArriving(prompt.value.clubId ?? 0)),
  )

  const shown = useLatest().begin()
  const isOpen = () => !shown.aborted && membershipPrompt.value === prompt.value
  const isMember = () =>
    isMembershipUsable(myClubs.value.find(({ club_id }) => club_id === prompt.value.clubId))

  /** Returns the end of each membership that is sufficient for the room, by club id. */
  function ends(): Map<number, string> {
    const { mode, clubId } = prompt.value
    const usable = myClubs.value.filter(
      (entry) => (mode === 'sandlot' || entry.club_id === clubId) && isMembershipUsable(entry),
    )
    return new Map(usable.map((entry) => [entry.club_id, entry.access_until!]))
  }
  /** The ends of the memberships with which the server refused the user. Only a later end starts another join. */
  let refusedWith = ends()
  const hasArrived = () =>
    [...ends()].some(([clubId, end]) => Date.parse(end) > Date.parse(refusedWith.get(clubId) ?? '1970'))

  function answer(room: GateAnswer) {
    if (isOpen()) resolveMembershipPrompt(room)
  }

  function refused(error: unknown) {
    // The membership that was obtained elsewhere isn't sufficient for this room, so the offer stays open.
    if (!activated.value && membershipGateFromError(prompt.value.room, error)) return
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

  /** Called after a purchase that the account already shows. */
  function joinAsMember() {
    obtained.value = true
    return join()
  }

  async function synchronise() {
    if (shown.aborted || syncing.value) return
    obtained.value = true
    syncing.value = true
    // If this fails, the dialog says that the membership doesn't show yet, and offers to ask again.
    if (!isMember()) await api.refreshMe().catch(() => {})
    if (isMember()) await join()
    syncing.value = false
  }

  const atWork = () => syncing.value || joining.value || (offerBusy.value && !activated.value)
  watch(
    () => hasArrived() && !atWork() && !failure.value && !paymentRunning.value,
    (leadsOn) => {
      if (!leadsOn) return
      refusedWith = ends()
      void join()
    },
  )

  return { prompt, activated, syncing, joining, failure, offerBusy, answer, joinAsMember, synchronise }
}
