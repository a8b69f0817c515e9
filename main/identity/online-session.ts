import { createHash, randomUUID } from 'node:crypto'
import type { LifecycleKind, OnlineSession } from '../../bridge'
import { isId, isText } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import type { PreferencesStore } from '../preferences'

const REPORT_MS = 3_000
const GOODBYE_MS = 2_000

interface Deps {
  apiOrigin: string
  version: string
  platform: NodeJS.Platform
  arch: string
  preferences: Pick<PreferencesStore, 'getPreferences' | 'setOnlineResume' | 'readOnlineResume'>
  getDeviceHash: () => Promise<string>
  fetch: (url: string, init: RequestInit) => Promise<Response>
  now?: () => number
}

interface LifecycleReport {
  /** The id of this run of the client. It isn't the id of the online session. */
  session_id: string
  kind: LifecycleKind
  version: string
  platform: string
  arch: string
  device_id: string
  device_hash: string
}

export type OnlineIdentity = ReturnType<typeof createOnlineIdentity>

/** Keeps a copy of the page's online session, and reports the client's starts and exits to the platform. */
export function createOnlineIdentity(deps: Deps) {
  const { preferences, now = Date.now } = deps
  const runId = randomUUID()
  const launchesReported = new Set<string>()
  /** The page's online session, with the token that was current when it was handed over. */
  let held: { id: string; token: string | null } | null = null
  let onlineSince: number | null = null

  function recordOnlineSession(id: string | null): number | null {
    const { token, accounts } = preferences.getPreferences()
    const next = id ? { id, token } : null
    if (next?.id !== held?.id || next?.token !== held?.token) onlineSince = next && now()
    held = next
    const account = next && accounts.find((saved) => saved.token === token)
    if (account) {
      const hash = createHash('sha256').update(`${token}:${id}`).digest('hex')
      preferences.setOnlineResume(account.id, hash)
    }
    return onlineSince
  }

  async function sendLifecycleReport(kind: LifecycleKind, limitMs = REPORT_MS) {
    // This check comes first: the client may quit before the shell is ready, when preferences must not be loaded yet.
    if (!held) return
    const { token, deviceId } = preferences.getPreferences()
    if (!token || (kind === 'launch' && launchesReported.has(token))) return
    const { version, platform, arch } = deps
    const { id } = held
    const signal = AbortSignal.timeout(limitMs)
    // The first `getDeviceHash` can take seconds and can't be aborted. The limit must cover it too.
    const outOfTime = new Promise<never>((_resolve, reject) =>
      signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true }),
    )
    async function send() {
      const device_hash = await deps.getDeviceHash()
      signal.throwIfAborted()
      const reply = await deps.fetch(`${deps.apiOrigin}/api/v1/me/client-lifecycle`, {
        method: 'POST',
        // A redirect would reveal the token and the session to another host.
        redirect: 'error',
        signal,
        headers: {
          'X-Client-Online': id,
          Accept: 'application/json',
          Authorization: `Bearer ${token}`,
          'Content-Type': 'application/json',
          'User-Agent': `Vostrala/${version} (${platform}; ${arch})`,
        },
        body: JSON.stringify({
          session_id: runId,
          kind,
          version,
          platform,
          arch,
          device_id: deviceId,
          device_hash,
        } satisfies LifecycleReport),
      })
      if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
    }
    try {
      await Promise.race([send(), outOfTime])
      if (kind === 'launch') launchesReported.add(token)
    } catch (error) {
      console.warn(`[client] 客户端${kind === 'launch' ? '启动' : '退出'}日志上报失败`, error)
    }
  }

  const currentOnlineSession = (): OnlineSession | null =>
    held?.token ? { id: held.id, token: held.token } : null

  return {
    recordOnlineSession,
    currentOnlineSession,
    sendLifecycleReport,
    readOnlineResume: preferences.readOnlineResume,

    /** Returns the online session, or null if another account is signed in by now. */
    signedInSession: () =>
      held?.token === preferences.getPreferences().token ? currentOnlineSession() : null,

    async endOnlineSession() {
      const ended = held
      held = null
      onlineSince = null
      const token = ended && preferences.getPreferences().token
      if (!token) return
      await deps
        .fetch(`${deps.apiOrigin}/api/v1/auth/client-online`, {
          method: 'DELETE',
          redirect: 'error',
          headers: { Authorization: `Bearer ${token}`, 'X-Client-Online': ended.id },
          signal: AbortSignal.timeout(GOODBYE_MS),
        })
        .catch(() => {})
    },
  }
}

interface SessionListener {
  signedIn(): void
  /** Closes everything that belonged to the ended session. Only then does the page end the session on the platform. */
  signedOut(): Promise<unknown>
}

export function serveOnlineIdentity(
  registry: IpcRegistry,
  identity: OnlineIdentity,
  { signedIn, signedOut }: SessionListener,
) {
  registry.handle('app:get-online-session', {
    from: 'main-frame',
    run: () => identity.currentOnlineSession(),
  })
  registry.handle('app:get-online-resume', {
    from: 'anyone',
    read: (id) => (isId(id) ? [id] : refuse('账号不合法')),
    run: ([id]) => identity.readOnlineResume(id),
  })
  registry.handle('app:set-online-session', {
    from: 'anyone',
    read: (id) => (id === null || (isText(id) && id.length <= 128) ? [id] : refuse('在线会话不合法')),
    run: async ([id]) => {
      const since = identity.recordOnlineSession(id)
      if (id === null) await signedOut()
      else signedIn()
      return since
    },
  })
  registry.handle('app:report-lifecycle', {
    from: 'anyone',
    read: (kind) => [kind as LifecycleKind],
    run: async ([kind]) => {
      if (kind === 'launch' || kind === 'exit') await identity.sendLifecycleReport(kind)
    },
  })
}
