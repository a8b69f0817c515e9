import { watch } from 'vue'
import { listRooms } from '../core/api/rooms'
import { accountSignal, accountState, featureFlags, useAccount } from '../core/data'
import { socketReady } from '../core/socket'
import { isPageCovered } from '../navigation'
import { currentJoinAttempt, exitingRoom } from '../seat'
import { appRouter } from './router'
import { offerPage, visitUnasked } from './unasked'

/** The rooms of the user's gatherings that they have heard of. */
const told = accountState(() => new Set<number>())

/** The user hosts a gathering whose room has opened: show it, unless they are busy elsewhere. */
export function gatheringOpened(roomId: number): void {
  told.value.add(roomId)
  const active = useAccount().currentActiveRoom
  const isInOther = active !== null && active.id !== roomId
  const isBusy = isInOther || currentJoinAttempt.value || exitingRoom.value || isPageCovered()
  const lead = isBusy ? offerPage : visitUnasked
  lead(appRouter, { name: 'room', params: { id: roomId } }, '你的组局已开房', '进入房间')
}

/** A room that waits for its host, who may have been cut off when it opened. */
async function findMissed(): Promise<void> {
  const account = useAccount()
  const end = accountSignal()
  const lists = await Promise.all(
    account.myClubs.map(({ club_id }) => listRooms({ club_id, sort: 'newest' })),
  )
  const missed = lists
    .flatMap(({ items }) => items)
    .find(
      ({ id, event_id, host_user_id, host_entered_at }) =>
        host_user_id === account.currentUser?.id &&
        !host_entered_at &&
        !event_id &&
        id !== account.currentActiveRoom?.id &&
        !told.value.has(id),
    )
  if (missed && !end.aborted) gatheringOpened(missed.id)
}

/** Looks after each connection for what was pushed before it; returns what ends that. */
export const tellMissedGatherings = (): (() => void) =>
  watch(
    () => socketReady.value && featureFlags.club_gatherings,
    // The next connection asks again.
    (ready) => ready && findMissed().catch(() => {}),
    { immediate: true },
  )
