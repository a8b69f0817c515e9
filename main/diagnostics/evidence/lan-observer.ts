/*
 * Defines an observer of LAN discovery and creates one that does nothing: ticks have no effect,
 * results are empty and the dependencies are not used. Its methods can therefore be called in any
 * order, even after `dispose`.
 */
import type { OnlineSession, OverlayState } from '../../../bridge'
import type { HelperManager } from '../../helper'
import type { Fields, RoomRecord } from '../context'
import type { GameProcess } from './game-watcher'

export type LanObservationSchedule = RoomRecord

export interface LanDiscoveryObserver {
  tick(): void
  snapshot(): RoomRecord[]
  diagnosticState(): LanObservationSchedule
  dispose(): void
}

interface Deps {
  session: () => OnlineSession | null
  room: () => OverlayState
  required: () => boolean
  anchor: () => string | null
  games: () => GameProcess[]
  helper: HelperManager['deepDiagnostics']
  report: (observation: Fields) => void
}

export function createLanDiscoveryObserver(_deps: Deps): LanDiscoveryObserver {
  return { tick: () => {}, snapshot: () => [], diagnosticState: () => ({}), dispose: () => {} }
}
