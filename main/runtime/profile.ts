export type RuntimeKind = 'production' | 'preview' | 'development' | 'wandertuft'

/** The kind of client that is running, and where its pages come from. */
export interface RuntimeProfile {
  kind: RuntimeKind
  /** The address of the pages' server. Null: the pages are loaded from files. */
  rendererUrl: string | null
}

const LOOPBACK = new Set(['localhost', '127.0.0.1', '[::1]', '::1'])

/** Returns the address in its normal form if it is a server on this machine, else null. */
export function isLoopbackUrl(value: unknown): string | null {
  if (typeof value !== 'string' || !URL.canParse(value)) return null
  const url = new URL(value)
  const isLocal = ['http:', 'https:'].includes(url.protocol) && LOOPBACK.has(url.hostname)
  return isLocal && !url.username && !url.password ? url.href : null
}

interface Inputs {
  isPackaged: boolean
  /** `VSL_CLIENT_RUNTIME` */
  declared?: string
  /** The build tool's mode. */
  buildMode?: string
  /** The address of the pages' development server. */
  rendererUrl?: string
  /** The address of the second edition's pages. This build never sets it. */
  wandertuftOrigin?: string
}

export function resolveRuntimeProfile(inputs: Inputs): RuntimeProfile {
  const { isPackaged, declared, buildMode, rendererUrl, wandertuftOrigin } = inputs
  if (wandertuftOrigin) {
    const url = URL.canParse(wandertuftOrigin) ? new URL(wandertuftOrigin) : null
    if (url?.protocol !== 'https:' || url.origin !== wandertuftOrigin) throw new Error('非法絮行草资源来源')
    return { kind: 'wandertuft', rendererUrl: wandertuftOrigin }
  }
  if (declared === 'preview') return { kind: 'preview', rendererUrl: null }
  if (declared && declared !== 'development') throw new Error(`未知的 VSL_CLIENT_RUNTIME: ${declared}`)
  if (declared === 'development' || buildMode === 'development' || rendererUrl) {
    const local = isLoopbackUrl(rendererUrl)
    if (!local) throw new Error('热更新开发模式缺少有效的 VSL_RENDERER_URL，拒绝退回 file:// 构建')
    return { kind: 'development', rendererUrl: local }
  }
  if (buildMode === 'production') return { kind: 'preview', rendererUrl: null }
  return { kind: isPackaged ? 'production' : 'preview', rendererUrl: null }
}

/** Returns the client's name. It also names the user-data folder, so each kind has its own preferences and caches. */
export const runtimeAppName = (kind: RuntimeKind) =>
  kind === 'production' ? 'vostrala' : `vostrala-${kind === 'development' ? 'dev' : kind}`

export const quitsWhenAllWindowsClosed = (platform: NodeJS.Platform, kind: RuntimeKind) =>
  !(platform === 'darwin' && kind === 'production')

interface InstanceLockData {
  runtime: RuntimeKind
  rendererUrl?: string
}

export const instanceLockData = ({ kind, rendererUrl }: RuntimeProfile): InstanceLockData => ({
  runtime: kind,
  ...(rendererUrl && { rendererUrl }),
})

/** Returns the page server that a second start in development asks for, or null if it names none. */
export function readInstanceLockData(data: unknown): string | null {
  if (typeof data !== 'object' || data === null) return null
  const { runtime, rendererUrl } = data as Record<string, unknown>
  return runtime === 'development' ? isLoopbackUrl(rendererUrl) : null
}
