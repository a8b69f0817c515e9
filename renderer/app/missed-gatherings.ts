import { watch } from 'vue'
import { listRooms } from '../core/api/rooms'
import { accountSignal, featureFlags, useAccount } from '../core/data'
import { socketReady } from '../core/socket'
import { gatheringMissed, toldGatherings } from './gathering-start'

/** The user isn't told about rooms older than this. Otherwise, each start of the client would announce them again. */
const NEWS_MS = 3_600_000

/** Tells the user about a room that waits for them as its host. They may have been offline when it opened. */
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

/** After each connection, looks for rooms whose push was missed. Returns a function that ends this. */
export const tellMissedGatherings = (): (() => void) =>
  watch(
    () => socketReady.value && featureFlags.club_gatherings,
    // If this fails, the next connection tries again.
    (ready) => ready && findMissed().catch(() => {}),
    { immediate: true },
  )
