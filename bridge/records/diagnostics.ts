type Json = Record<string, unknown>

export interface DeepDiagnosticsOptions {
  capture: boolean
  peerIp?: string
  sharedTestId?: string
}

export interface DeepDiagnosticsCheck {
  layer: string
  status: 'pass' | 'unavailable' | 'cancelled'
  elapsed_ms: number
}

export interface DeepDiagnosticsReport {
  shared_test_id: string
  local_ip: string | null
  id: string
  started_at: string
  finished_at?: string
  state: 'running' | 'done' | 'cancelled'
  room_id: string | null
  epoch: number | null
  peer_ip: string | null
  capture_requested: boolean
  checks: DeepDiagnosticsCheck[]
  network_before?: Json
  network_after?: Json
  helper?: Json
}

/** The stages of a network test, in the order in which they run. */
export const networkTestStageKeys = [
  'environment',
  'platform',
  'allocation',
  'connection',
  'packets',
  'cleanup',
] as const

export type NetworkTestStageKey = (typeof networkTestStageKeys)[number]

export interface NetworkTestStage {
  key: NetworkTestStageKey
  status: 'pending' | 'running' | 'pass' | 'warn' | 'fail' | 'unavailable' | 'skipped' | 'cancelled'
  code?: string
  elapsed_ms?: number
}

/** The part of a network test's report that pages see. */
export interface NetworkTestReport {
  id: string
  started_at: string
  finished_at?: string
  state: 'running' | 'stopping' | 'uploading' | 'done' | 'cancelled'
  outcome: 'pass' | 'issues' | 'incomplete'
  stages: NetworkTestStage[]
  upload: {
    status: 'pending' | 'uploading' | 'uploaded' | 'failed' | 'skipped'
    /** Whether a failed upload will be repeated automatically. */
    retries?: boolean
    report_id?: string
    warnings?: string[]
  }
}

/** What the user says about a problem; every field is optional. */
export interface ProblemContext {
  role?: 'host' | 'participant' | 'unknown'
  sharedTestId?: string
  gameName?: string
  gameVersion?: string
  steps?: string
  timezone?: string
  discoveryMethod?: 'lan_list' | 'direct_ip' | 'invite' | 'other' | 'unknown'
  occurredAt?: string
  relatedSoftware?: boolean
}

export interface DiagnosticUploadResult {
  /** The id by which the support finds the report. */
  id: string
  expiresAt?: string
  /** Names the parts of the report that could not be gathered. */
  warnings: string[]
}

export interface LowRatingReport {
  ratingId: number
  roomId: number
  score: number | null
  networkScore: number | null
  linkMode: string
  latencyMs: number | null
  hasComment?: boolean
  voiceScore?: number | null
  submittedAt?: string
}

/** An event of the page's HTTP requests or its socket. It goes into diagnostic reports. */
export type RendererDiagnosticEvent =
  | {
      kind: 'http'
      route: 'login' | 'lease' | 'heartbeat' | 'quality' | 'room' | 'other'
      request_id: string | null
      status: number | null
      elapsed_ms: number
      outcome: 'response' | 'aborted' | 'network_error'
    }
  | {
      kind: 'ws'
      state: 'connecting' | 'open' | 'ready' | 'closed' | 'retry' | 'error' | 'manual_close'
      code?: number | null
      retry?: number | null
      delay_ms?: number | null
    }

/** One line of the voice trace: a record of the voice layer without nested values. */
export type VoiceTraceRecord = Record<string, unknown>
