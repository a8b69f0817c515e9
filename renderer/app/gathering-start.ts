import { accountState, useAccount } from '../core/data'
import { isPageCovered } from '../navigation'
import { currentJoinAttempt, exitingRoom } from '../seat'
import { appRouter } from './router'
import { offerPage, visitUnasked } from './unasked'

/** The rooms of the user's gatherings that they have heard of. */
export const toldGatherings = accountState(() => new Set<number>())

function tell(roomId: number, lead: typeof offerPage): void {
  toldGatherings.value.add(roomId)
  lead(appRouter, { name: 'room', params: { id: roomId } }, '你的组局已开房', '进入房间')
}

/** The user hosts a gathering whose room has just opened: show it, unless they are busy elsewhere. */
export function gatheringOpened(roomId: number): void {
  const active = useAccount().currentActiveRoom
  const isInOther = active !== null && active.id !== roomId
  const isBusy = isInOther || currentJoinAttempt.value || exitingRoom.value || isPageCovered()
  tell(roomId, isBusy ? offerPage : visitUnasked)
}

/** It has been open for a while: the user may have other plans by now. */
export const gatheringMissed = (roomId: number): void => tell(roomId, offerPage)
