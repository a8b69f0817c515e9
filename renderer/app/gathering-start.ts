import { accountState, useAccount } from '../core/data'
import { isPageCovered } from '../navigation'
import { currentJoinAttempt, exitingRoom } from '../seat'
import { appRouter } from './router'
import { offerPage, visitUnasked } from './unasked'

/** The ids of gathering rooms that the user has been told about. */
export const toldGatherings = accountState(() => new Set<number>())

function tell(roomId: number, lead: typeof offerPage): void {
  toldGatherings.value.add(roomId)
  lead(appRouter, { name: 'room', params: { id: roomId } }, '你的组局已开房', '进入房间')
}

/** Called when the room of a gathering opens whose host is the user. A busy user is only offered the room. */
export function gatheringOpened(roomId: number): void {
  const active = useAccount().currentActiveRoom
  const isInOther = active !== null && active.id !== roomId
  const isBusy = isInOther || currentJoinAttempt.value || exitingRoom.value || isPageCovered()
  tell(roomId, isBusy ? offerPage : visitUnasked)
}

/** Offers a room that has been open for a while. It isn't opened, because the user may have other plans by now. */
export const gatheringMissed = (roomId: number): void => tell(roomId, offerPage)
