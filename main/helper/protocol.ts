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

/** Comes unasked and is never answered. */
export interface HelperEvent {
  event: string
  payload?: unknown
}

/** What the helper service says of itself when a connection opens. A connection needs nothing but the methods. */
export interface HelperHello {
  /** Of the protocol; this client speaks 1. */
  version?: number
  /** The helper's own version; `dev` marks a developer's. */
  build?: string
  platform?: string
  methods: string[]
  game_discovery_passive_only?: boolean
  game_discovery_room_peer_fallback?: boolean
  game_udp_port_limit?: number
}

/** A helper without any of these is too old for this client. */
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

/** The steward's commands, which the helper runs with its own rights. */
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

/** Null without a list of methods: then nobody can tell what this helper may be asked. */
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

/** Why a connection is made; the service's one long-lived connection names no purpose. */
export type HelperPurpose = 'diagnostics' | 'game_evidence'

export interface HelperAddress {
  endpoint: string
  token?: string
}
