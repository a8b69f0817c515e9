import { effectScope } from 'vue'
import type { Router } from 'vue-router'
import {
  onActiveRoomRevoked,
  startLeaseWatch,
  startNetQualityLoop,
  startNetSampleLoop,
  startReconnection,
  useOverlay,
} from '../seat'
import { tellMissedGatherings } from './missed-gatherings'
import { tellRoomNews } from './room-news'
import { leadTourBack } from './room-tour'

/** Starts the services for the user's room, which are loaded after the sign-in form. Returns a function to end them. */
export function startRoomServices(router: Router): () => void {
  const scope = effectScope(true)
  const { state, leaveInBackground } = scope.run(useOverlay)!
  const stops = [
    tellRoomNews(router),
    tellMissedGatherings(),
    leadTourBack(router),
    onActiveRoomRevoked((roomId) => void leaveInBackground(roomId)),
    startNetSampleLoop(),
    startNetQualityLoop(() => state.value),
    startLeaseWatch(),
    startReconnection(),
    () => scope.stop(),
  ]
  return () => stops.forEach((stop) => stop())
}
