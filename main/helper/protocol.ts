import { isRecord, isText } from '../ipc/read'

export interface HelperRequest {
  id: number
  method: HelperMethod
  params?: object
}

export interface HelperResponse {
  id: number
  result?: unknown
  error?: { message: string }
}

/** A message that the helper sends by itself. The client doesn't answer it. */
export interface HelperEvent {
  event: string
  payload?: unknown
}

/** The helper's description of itself, which it sends when a connection opens. Only `methods` is required. */
export interface HelperHello {
  /** The version of the protocol. This client uses version 1. */
  version?: number
  /** The helper's own version, or `dev` for a developer's helper. */
  build?: string
  platform?: string
  methods: string[]
  game_discovery_passive_only?: boolean
  game_discovery_room_peer_fallback?: boolean
  game_udp_port_limit?: number
}

/** If a helper lacks one of these methods, it is too old for this client. */
export const requiredHelperMethods = [
  'Hello',
  'Diagnose',
  'Satisfy',
  'StartOverlay',
  'StopOverlay',
  'SettleNicMetric',
  'EnableBroadcast',
  'Status',
  'Sample',
  'NettestProbe',
  'NettestResult',
] as const

/** These methods run the steward's commands, with the helper's own rights. */
export const repairCommandMethods = [
  'RepairCommandPrepare',
  'RepairCommandStart',
  'RepairCommandRead',
  'RepairCommandCancel',
] as const

export type HelperMethod =
  | (typeof requiredHelperMethods)[number]
  | (typeof repairCommandMethods)[number]
  | 'StopOverlayForAttempt'
  | 'UpdateConnectors'
  | 'Cleanup'
  | 'QualityConfigure'
  | 'QualityProbeTCP'
  | 'DeepBegin'
  | 'DeepRead'
  | 'DiagnosticBegin'
  | 'DiagnosticRead'
  | 'GameCrashWatch'
  | 'GameCrashCollect'

export const missingMethods = (hello: HelperHello) =>
  requiredHelperMethods.filter((method) => !hello.methods.includes(method))

export const helperEndpoint = (platform: NodeJS.Platform) =>
  platform === 'win32' ? '\\\\.\\pipe\\vostrala-helper' : '/Library/Application Support/沃斯拉/helper.sock'

/** Reads the helper's description. Null without a list of methods, because the client can't know what to call then. */
export function readHello(value: unknown): HelperHello | null {
  if (!isRecord(value) || !Array.isArray(value.methods) || !value.methods.every(isText)) return null
  const { version, build, platform, methods } = value
  return {
    ...value,
    version: Number.isSafeInteger(version) ? (version as number) : undefined,
    build: isText(build) ? build : undefined,
    platform: isText(platform) ? platform : undefined,
    methods,
  }
}

/** Why an extra connection is opened. The main process's lasting connection doesn't name a purpose. */
export type HelperPurpose = 'diagnostics' | 'game_evidence'

export interface HelperAddress {
  endpoint: string
  token?: string
}
