/*
 * Defines what a game process watcher offers and creates one that does nothing: it drops listeners
 * and room changes, lists no processes and reports an empty state. It doesn't read its
 * dependencies and starts no timer, so `dispose` has nothing to stop.
 */
import type { CatalogGame } from '@vostrala/api/records/catalog'
import type { OverlayTrace } from '../../../bridge'
import type { RoomRecord } from '../context'

export type GameWatchState = RoomRecord

export interface GameProcess {
  pid: number
  name: string
}

export interface GameProcessWatcher {
  on(event: 'trace', listener: (trace: OverlayTrace) => void): unknown
  setRoom(roomId: string | null): void
  current(): GameProcess[]
  diagnosticState(): GameWatchState
  dispose(): void
}

interface Deps {
  games: () => CatalogGame[]
  owner: () => string | null
  /** The game that the platform names for the current room. */
  captureGame: () => string | null
  observe: (params: object) => Promise<unknown>
  evidence: (params: object) => Promise<unknown>
}

export function createGameProcessWatcher(_deps: Deps): GameProcessWatcher {
  return {
    on: () => {},
    setRoom: () => {},
    current: () => [],
    diagnosticState: () => ({}),
    dispose: () => {},
  }
}
