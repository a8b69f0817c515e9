import type { OnlineSession } from '../../bridge'

const RELEASE_MS = 3000

interface Deps {
  apiOrigin: string
  session: () => OnlineSession | null
  fetch: (url: string, init: RequestInit) => Promise<Response>
}

/** Remembers the room in which this client has a seat. The page names the room when it updates the tray. */
export function createRoomSeat({ apiOrigin, session, fetch }: Deps) {
  let roomId: string | null = null
  return {
    trayRoomId: () => roomId,
    setTrayRoomId: (id: string | undefined) => void (roomId = id && /^[1-9]\d{0,18}$/.test(id) ? id : null),

    /** Leaves the room at quit, when the page can't do it any more. Otherwise the others would wait for the user. */
    async releaseRoomSeat(limitMs = RELEASE_MS) {
      const room = roomId
      roomId = null
      const login = session()
      if (!room || !login) return
      try {
        const reply = await fetch(`${apiOrigin}/api/v1/rooms/${room}/leave`, {
          method: 'POST',
          headers: {
            Accept: 'application/json',
            'Content-Type': 'application/json',
            Authorization: `Bearer ${login.token}`,
            'X-Client-Online': login.id,
          },
          body: '{}',
          redirect: 'error',
          signal: AbortSignal.timeout(limitMs),
        })
        if (!reply.ok) throw new Error(`HTTP ${reply.status}`)
      } catch (error) {
        console.warn('[client] 退出时释放房间座位失败', error)
      }
    },
  }
}
