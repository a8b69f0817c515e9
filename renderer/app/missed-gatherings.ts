import { watch } from 'vue'
import { listRooms } from '../core/api/rooms'
import { accountSignal, featureFlags, useAccount } from '../core/data'
import { socketReady } from '../core/socket'
import { gatheringMissed, toldGatherings } from './gathering-start'

/** An older room is no news, and would be told again at each start of the client. */
const NEWS_MS = 3_600_000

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
      ({ id, event_id, host_user_id, host_entered_at, created_at }) =>
        host_user_id === account.currentUser?.id &&
        !host_entered_at &&
        !event_id &&
        Date.now() - Date.parse(created_at) < NEWS_MS &&
        id !== account.currentActiveRoom?.id &&
        !toldGatherings.value.has(id),
    )
  if (missed && !end.aborted) gatheringMissed(missed.id)
}

/** Looks after each connection for what was pushed before it; returns what ends that. */
export const tellMissedGatherings = (): (() => void) =>
  watch(
    () => socketReady.value && featureFlags.club_gatherings,
    // The next connection asks again.
    (ready) => ready && findMissed().catch(() => {}),
    { immediate: true },
  )
