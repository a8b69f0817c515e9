import type { OnlineSession } from '../../bridge'
import type { HelperManager, HelperService } from '../helper'
import type { OverlayHistorySnapshot, RoomNetwork } from '../overlay'
import type { BuildInfo } from '../runtime/build-info'
import type { ProcessRunner } from '../system/process-runner'
import type { GameWatchState } from './evidence/games/watch-state'
import type { LanObservationSchedule } from './evidence/lan/lan-observer'
import type { Fetch } from './post-report'
import type { IncidentJournalSnapshot } from './records/incident-journal'
import type { AccountScope, Fields, ReportDelivery, RoomRecord } from './shapes'

export interface NetworkHistory extends OverlayHistorySnapshot {
  deep_diagnostics: RoomRecord[]
  lan_observations: RoomRecord[]
  lan_observation_schedule?: LanObservationSchedule
  game_process_watch?: GameWatchState
  network_test: Fields | null
}

/** Records on the disk, which are still there after a restart of the client. */
export interface PersistentHistory extends IncidentJournalSnapshot {
  helper_repairs: object
  feedback_delivery: Fields
}

/** What the diagnostics need of the client. Made anew for each use, since the update channel and folders can change. */
export interface DiagnosticContext {
  version: string
  build: BuildInfo
  /** The folder of the helper and the net core. */
  resourceDir: string
  clientResourceDir: string
  appArchive: string
  channel: string
  session: () => OnlineSession | null
  /** Returns the secrets that a report must not contain. Must be called last: a room joined meanwhile adds secrets. */
  secrets: () => string[]
  /** Asks the helper for all its diagnostic data. */
  helper: HelperManager['diagnosticSnapshot']
  relayEndpoints: RoomNetwork['diagnosticRelayEndpoints']
  networkHistory(roomId?: string): NetworkHistory
  persistentHistory(): Promise<PersistentHistory>
  environment(signal: AbortSignal, options?: { relatedSoftware?: boolean }): Promise<Fields>
  apiOrigin: string
  platform: NodeJS.Platform
  /** The helper's service as it looks from outside: its logs, its commands, its state. */
  helperService: HelperService
  run: ProcessRunner
  fetch: Fetch
  /** Only set for a report that is saved to a file instead of being sent at once. */
  delivery?: ReportDelivery
}

/** What a store needs to keep files in each account's folder. */
export interface AccountStoreDeps {
  scope: () => AccountScope | null
  /** Whether the account is still saved. If not, writing a file would create its removed folder again. */
  scopeExists: (key: string) => boolean
  context: () => DiagnosticContext
}
