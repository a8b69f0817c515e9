import { watch } from 'vue'
import { bridge } from '../core/bridge'
import { accountEpoch, refreshRoomDetail, useAccount } from '../core/data'
import { noteLostSeat, noteSeatHere } from './active-room'
import { renewals } from './generations'
import { networkRoomId, restartRenewal } from './lease-renewal'
import { roomNetChoice } from './overlay-target'

/** The network outlives a page that crashed or was reloaded; its renewal timer does not. */
async function takeOverNetwork(): Promise<void> {
  const run = renewals.begin()
  const { phase, roomId, forcedRelay } = await bridge().overlay.state()
  if (run.aborted || phase === 'off' || !roomId) return
  // A lease with another relay setting would restart the network in mid-game.
  roomNetChoice.value = { roomId, forceRelay: forcedRelay }
  noteSeatHere(Number(roomId))
  await restartRenewal(Number(roomId))
}

/** After a missed push it is a routine `/me` that takes the room away, and that calls no revoked callback. */
function watchSilentLoss(): () => void {
  const account = useAccount()
  return watch(
    () => ({
      roomId: account.currentActiveRoom?.id,
      changes: account.seatChanges,
      epoch: accountEpoch.value,
    }),
    (now, { roomId, changes, epoch }) => {
      if (roomId === undefined || roomId === now.roomId) return
      // The page's own join or leave, or another account.
      if (changes !== now.changes || epoch !== now.epoch) return
      noteLostSeat({ roomId })
      void refreshRoomDetail(roomId)
      // A refused lease takes the network down.
      if (networkRoomId() === roomId) void restartRenewal(roomId)
    },
  )
}

/** Asks for a lease where the network may run without a valid one. Starts once the session is restored. */
export function startLeaseWatch(): () => void {
  const takeOver = () => void takeOverNetwork().catch(() => {})
  takeOver()
  const stops = [
    // A new page that could not reach the server signs in later, and that ends the renewal begun above.
    watch(
      () => useAccount().currentUser?.id,
      (userId) => userId !== undefined && takeOver(),
    ),
    watchSilentLoss(),
  ]
  return () => stops.forEach((stop) => stop())
}
