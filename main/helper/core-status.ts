import { isRecord, isText } from '../ipc/read'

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
  /** How the core has ended. Missing if the exit belongs to another start of the core. */
  exit?: {
    attemptId?: string
    pid: number
    reason: string
    exitCode: number | null
    requested: boolean
    at: string
  }
}

/** Identifies one start of the core, so that a stop never hits a later one. */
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
  /** Null without a helper; `peers` is null when the table can't be read. */
  sampleCore(): Promise<{ status: CoreStatus; peers: CorePeerRow[] | null } | null>
  available(): boolean
  /** Empty without a connection. */
  helperBuild(): string
}

const text = (value: unknown) => (isText(value) ? value : undefined)
const integer = (value: unknown) => (Number.isSafeInteger(value) ? (value as number) : 0)
const texts = (value: unknown) => (Array.isArray(value) ? value.filter(isText) : [])

/** Reads the helper's status reply. An exit that belongs to an earlier start of the core is left out. */
export function normalizeCoreStatus(reply: unknown): CoreStatus {
  const status = isRecord(reply) ? reply : {}
  const { exit } = status
  return {
    broadcastRelay: status.broadcast_relay,
    running: status.running === true,
    pid: integer(status.pid),
    tail: texts(status.tail),
    rpcPort: integer(status.rpc_port),
    jobError: text(status.job_error) ?? '',
    argv: texts(status.argv),
    attemptId: text(status.attempt_id),
    instanceId: text(status.instance_id),
    ...(isRecord(exit) &&
      text(exit.attempt_id) === text(status.attempt_id) && {
        exit: {
          attemptId: text(exit.attempt_id),
          pid: integer(exit.pid),
          reason: text(exit.reason) ?? '',
          exitCode: Number.isSafeInteger(exit.exit_code) ? (exit.exit_code as number) : null,
          requested: exit.requested === true,
          at: text(exit.at) ?? '',
        },
      }),
  }
}

const PEER_FIELDS = [
  'id',
  'ipv4',
  'hostname',
  'lat_ms',
  'loss_rate',
  'cost',
  'nat_type',
  'rx_bytes',
  'tx_bytes',
] as const

/** Reads the core's peer table, which may lie inside a `result`. Null if the reply has any other form. */
export function readPeerRows(reply: unknown): CorePeerRow[] | null {
  const table: unknown = Array.isArray(reply) && isRecord(reply[0]) ? (reply[0].result ?? reply) : reply
  if (!Array.isArray(table) || !table.every(isRecord)) return null
  return table.map(
    (row) =>
      Object.fromEntries(
        PEER_FIELDS.map((field) => [field, String(row[field] ?? '')]),
      ) as unknown as CorePeerRow,
  )
}
