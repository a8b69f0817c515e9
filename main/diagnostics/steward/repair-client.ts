import type { OnlineSession, StewardJobOutput, StewardSessionDetail } from '../../../bridge'
import type { HelperManager } from '../../helper'
import { refuse } from '../../ipc/registry'
import type { Fields } from '../context'

export interface StewardRepairClient {
  start(
    owner: number,
    localResult: Fields | undefined,
    fullAccess: boolean,
    conversationId?: number,
  ): Promise<StewardSessionDetail>
  read(owner: number): StewardSessionDetail | null
  message(owner: number, text: string): Promise<void>
  permission(owner: number, granted: boolean): Promise<void>
  localResult(owner: number, result: Fields): Promise<void>
  close(owner: number): Promise<void>
  output(owner: number, jobId: string, stream: 'stdout' | 'stderr', offset: number): Promise<StewardJobOutput>
}

interface Deps {
  origin: string
  session: () => OnlineSession | null
  deviceId: () => string
  version: string
  platform: NodeJS.Platform
  directory: string
  /** Asked when needed: on Windows it takes a look into the registry. */
  programs: () => { helper: string; approvalHelper: string | null }
  collect: (signal: AbortSignal) => Promise<Fields>
  repairCommand: HelperManager['repairCommand']
  action: (kind: string, signal: AbortSignal, owner: number) => Promise<unknown>
}

export function createStewardRepairClient(_deps: Deps): StewardRepairClient {
  const notYet = async () => refuse('这个版本还没有这项诊断功能')
  return {
    start: notYet,
    read: () => null,
    message: async () => refuse('修复会话已结束'),
    permission: notYet,
    localResult: notYet,
    close: async () => {},
    output: async () => refuse('执行记录不存在'),
  }
}
