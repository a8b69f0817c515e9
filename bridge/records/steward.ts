export type StewardActionKind = 'inspect' | 'repair_service' | 'reconnect' | 'network_test' | 'shell'

export interface StewardJob {
  id: string
  action: StewardActionKind
  args: Record<string, unknown>
  state: 'queued' | 'running' | 'cancel_requested' | 'succeeded' | 'failed' | 'cancelled' | 'unknown'
}

/** The steward's repair session as pages read it. */
export interface StewardSessionDetail {
  session: { status: string; conversation_id?: number; [field: string]: unknown }
  events: Record<string, unknown>[]
  jobs: StewardJob[]
  next_cursor: number
  /** The last failure in the exchange with the platform. Empty once the exchange works again. */
  error: string
  fullAccess: boolean
}

export interface StewardJobOutput {
  /** Base64. */
  data: string
  next_offset: number
  eof: boolean
}
