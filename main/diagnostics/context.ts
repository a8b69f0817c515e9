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

/** What outlives the client. */
export interface PersistentHistory extends IncidentJournalSnapshot {
  helper_repairs: object
  feedback_delivery: Fields
}

/** Made anew for each use, so that it holds the update channel and the folders of that moment. */
export interface DiagnosticContext {
  version: string
  build: BuildInfo
  /** Where the helper and the net core lie. */
  resourceDir: string
  clientResourceDir: string
  appArchive: string
  channel: string
  session: () => OnlineSession | null
  /** What no report may carry. Asked for at its end: the user may have entered a room since it was begun. */
  secrets: () => string[]
  /** Asks the helper for all that it knows. */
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
  /** For a report that is kept instead of sent at once. */
  delivery?: ReportDelivery
}

/** What the stores that keep files in each account's folder are made with. */
export interface AccountStoreDeps {
  scope: () => AccountScope | null
  /** Whether the account is still a saved one; the folder of one that was removed must not come back. */
  scopeExists: (key: string) => boolean
  context: () => DiagnosticContext
}
