import type { NetworkTestReport, OnlineSession } from '../../../bridge'
import { refuse } from '../../ipc/registry'
import type { RoomNetwork } from '../../overlay'
import type { DiagnosticContext, Fields } from '../context'

export interface NetworkTestRunner {
  busy(): boolean
  start(owner: number): NetworkTestReport
  currentReport(owner: number): NetworkTestReport | null
  read(owner: number, id: string): NetworkTestReport
  cancel(owner: number, id?: string): void
  retryUpload(owner: number, id: string): Promise<NetworkTestReport>
  resumeUploads(): Promise<void>
  snapshot(): Fields | null
}

interface Deps {
  origin: string
  session: () => OnlineSession | null
  /** The machine's network is needed for something else. */
  occupied: () => boolean
  overlay: RoomNetwork
  environment: (signal: AbortSignal) => Promise<Fields>
  packets: (peerIp: string, signal: AbortSignal) => Promise<unknown>
  diagnostics: () => DiagnosticContext
}

export function createNetworkTestRunner(_deps: Deps): NetworkTestRunner {
  return {
    busy: () => false,
    start: () => refuse('这个版本还没有这项诊断功能'),
    currentReport: () => null,
    read: () => refuse('联网测试不存在或账号已切换'),
    cancel: () => {},
    retryUpload: () => refuse('联网测试不存在或账号已切换'),
    resumeUploads: async () => {},
    snapshot: () => null,
  }
}
