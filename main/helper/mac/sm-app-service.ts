import { createRequire } from 'node:module'
import path from 'node:path'

export const DaemonStatus = { NotRegistered: 0, Enabled: 1, RequiresApproval: 2, NotFound: 3 } as const

export interface NativeResult {
  ok: boolean
  status?: number
  errorDomain?: string
  errorCode?: number
  errorChain?: { domain: string; code: number }[]
  message?: string
}

/** The native module that calls Apple's SMAppService. */
export interface SmAppService {
  registerDaemon(plistName: string): NativeResult
  unregisterDaemonAsync(plistName: string): Promise<NativeResult>
  daemonStatus(plistName: string): number
  developerIDSigned(): boolean
}

/** Used in place of the native module if that could not be loaded. */
export const missingSmAppService: SmAppService = {
  registerDaemon: () => ({
    ok: false,
    status: DaemonStatus.NotFound,
    message: '这台机器上没有 SMAppService 模块',
  }),
  unregisterDaemonAsync: async () => ({ ok: false }),
  daemonStatus: () => DaemonStatus.NotFound,
  developerIDSigned: () => false,
}

export function loadSmAppService(
  platform: NodeJS.Platform,
  resourceDir: () => string,
  load: (file: string) => unknown = createRequire(import.meta.url),
): SmAppService | null {
  if (platform !== 'darwin') return null
  try {
    const loaded = load(path.join(resourceDir(), 'smappservice.node')) as SmAppService
    if (typeof loaded.unregisterDaemonAsync !== 'function') throw new Error('SMAppService 模块需要重新构建')
    return loaded
  } catch (error) {
    console.warn('[helper] SMAppService 模块加载失败', error)
    return null
  }
}

/** Whether the app is signed with a Developer ID. Without it, the system refuses updates of the app. */
export function isDeveloperIdSigned(service: SmAppService | null): boolean {
  try {
    return service?.developerIDSigned() === true
  } catch {
    return false
  }
}
