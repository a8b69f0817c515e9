/** The net core as the helper service reports it. */
export interface CoreStatus {
  broadcastRelay?: unknown
  running: boolean
  pid: number
  tail: string[]
  rpcPort: number
  jobError: string
  argv: string[]
  attemptId?: string
  instanceId?: string
  /** Only when the exit belongs to the same start attempt. */
  exit?: {
    attemptId?: string
    pid: number
    reason: string
    exitCode: number | null
    requested: boolean
    at: string
  }
}

/** Names one start of the core, so that a stop never hits another one. */
export interface StopTarget {
  attemptId: string
  pid: number
  instanceId?: string
}

/** A row of the helper's peer table; texts as the core prints them. */
export interface CorePeerRow {
  id: string
  ipv4: string
  hostname: string
  lat_ms: string
  loss_rate: string
  cost: string
  nat_type: string
  rx_bytes: string
  tx_bytes: string
}

/** What the net core backend needs of the helper manager. */
export interface CoreHost {
  startCore(
    provider: string,
    config: Record<string, unknown>,
    rung: unknown,
    randomizePort: boolean,
    latencyFirst: boolean,
    extraArgs?: string[],
  ): Promise<CoreStatus>
  stopCore(target?: StopTarget): Promise<void>
  updateConnectors(add: string[], remove: string[]): Promise<CoreStatus | null>
  sampleCore(): Promise<{ status: CoreStatus; peers: CorePeerRow[] } | null>
  available(): boolean
  helperBuild(): string | null
}
