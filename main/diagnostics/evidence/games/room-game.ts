import type { CatalogGame } from '@vostrala/api/records/catalog'
import type { OnlineSession, OverlayState } from '../../../../bridge'
import { isRecord } from '../../../ipc/read'
import { systemClock } from '../../../system/clock'
import type { Fetch } from '../../post-report'

const LOOKUP_PAUSE_MS = 60_000
const LOOKUP_LIMIT_MS = 3_000

interface Deps {
  apiOrigin: string
  fetch: Fetch
  currentRoom: () => string | null
  currentOnlineSession: () => OnlineSession | null
  gameOwnerKey: () => string | null
  games: () => CatalogGame[]
}

interface Target {
  room: string
  owner: string
  code: string | null
  /** The earliest time for the next lookup, on the clock of `systemClock.now`. */
  next: number
  pending: boolean
}

/** Asks the platform which game the current room plays. Evidence of crashes is only collected for this game. */
export function createRoomGame(deps: Deps) {
  let target: Target | null = null

  async function askPlatform(room: string, { id, token }: OnlineSession): Promise<string | undefined> {
    const reply = await deps.fetch(`${deps.apiOrigin}/api/v1/rooms/${encodeURIComponent(room)}`, {
      redirect: 'error',
      cache: 'no-store',
      headers: { Authorization: `Bearer ${token}`, 'X-Client-Online': id },
      signal: AbortSignal.timeout(LOOKUP_LIMIT_MS),
    })
    const detail: unknown = reply.ok && (await reply.json())
    return deps.games().find(({ code }) => isRecord(detail) && code === detail.game)?.code
  }

  return {
    captureGame: () =>
      target?.room === deps.currentRoom() && target.owner === deps.gameOwnerKey() ? target.code : null,

    async lookupRoomGame({ roomId: room }: Pick<OverlayState, 'roomId'>) {
      const owner = deps.gameOwnerKey()
      const session = deps.currentOnlineSession()
      if (!room || !owner || !session) {
        target = null
        return
      }
      if (target?.room !== room || target.owner !== owner)
        target = { room, owner, code: null, next: 0, pending: false }
      // If `target` is replaced during the request, the late answer goes to the old object, which isn't read any more.
      const asking = target
      if (asking.pending || asking.next > systemClock.now()) return
      asking.pending = true
      asking.next = systemClock.now() + LOOKUP_PAUSE_MS
      asking.code = (await askPlatform(room, session).catch(() => undefined)) ?? asking.code
      asking.pending = false
    },
  }
}
