import { isRecord, isText } from '../ipc/read'

/** What the helper service says of itself when a connection opens. */
export interface HelperHello {
  /** Of the protocol; this client speaks 1. */
  version: number
  /** The helper's own version; `dev` marks a developer's. */
  build: string
  platform: string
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

export const missingMethods = (hello: HelperHello) =>
  requiredHelperMethods.filter((method) => !hello.methods.includes(method))

export const helperEndpoint = (platform: NodeJS.Platform) =>
  platform === 'win32' ? '\\\\.\\pipe\\vostrala-helper' : '/Library/Application Support/沃斯拉/helper.sock'

export function isHelperHello(value: unknown): value is HelperHello {
  return (
    isRecord(value) &&
    Number.isSafeInteger(value.version) &&
    isText(value.build) &&
    isText(value.platform) &&
    Array.isArray(value.methods) &&
    value.methods.every(isText)
  )
}

/** Why a connection is made; the service's one long-lived connection names no purpose. */
export type HelperPurpose = 'diagnostics' | 'game_evidence'

export interface HelperAddress {
  endpoint: string
  token?: string
}
