import { watch } from 'vue'
import { bridge } from '../core/bridge'
import { accountEpoch, refreshRoomDetail, useAccount } from '../core/data'
import { noteLostSeat, noteSeatHere } from './active-room'
import { renewals } from './generations'
import { networkRoomId, restartRenewal } from './lease-renewal'
import { roomNetChoice } from './overlay-target'

/** Renews the lease of a network that kept running while the page crashed or was reloaded and lost its timer. */
async function takeOverNetwork(): Promise<void> {
  const run = renewals.begin()
  const { phase, roomId, forcedRelay } = await bridge().overlay.state()
  if (run.aborted || phase === 'off' || !roomId) return
  // The new lease needs the same relay setting. Another one would restart the network in the middle of a game.
  roomNetChoice.value = { roomId, forceRelay: forcedRelay }
  noteSeatHere(Number(roomId))
  await restartRenewal(Number(roomId))
}

/** Detects a lost seat if the push about it was missed: the next answer to `/me` then names no room or another room. */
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
      // No seat was lost if the page itself has joined or left a room, or if the account has changed.
      if (changes !== now.changes || epoch !== now.epoch) return
      noteLostSeat({ roomId })
      void refreshRoomDetail(roomId)
      // This stops the network, because the server refuses a new lease for a lost seat.
      if (networkRoomId() === roomId) void restartRenewal(roomId)
    },
  )
}

/** Renews the lease when the network may run without a valid one. Must be called after the session is restored. */
export function startLeaseWatch(): () => void {
  const takeOver = () => void takeOverNetwork().catch(() => {})
  takeOver()
  const stops = [
    // If the server can't be reached at first, the sign-in comes later and ends the renewal above, so it begins again.
    watch(
      () => useAccount().currentUser?.id,
      (userId) => userId !== undefined && takeOver(),
    ),
    watchSilentLoss(),
  ]
  return () => stops.forEach((stop) => stop())
}
