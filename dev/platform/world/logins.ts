import { createHash, randomUUID } from 'node:crypto'
import type { Clock } from './clock'
import { MINUTE } from './clock'

/** One bearer token. */
export interface Login {
  token: string
  userId: number
  /** Until this time, protected actions need no new proof of identity. */
  provenUntil: number
  /** Until this time, the password counts as recently entered. */
  passwordUntil: number
}

/** The one client through which a user is online. */
interface OnlineSession {
  id: string
  token: string
  seenAt: number
}

/** A client that has disappeared without signing off blocks other clients for this time. */
const SILENCE = 2 * MINUTE

const TOKEN = /^vsl_(\d+)_[0-9a-f-]{36}$/

export function createLogins(clock: Clock) {
  const logins = new Map<string, Login>()
  const revoked = new Map<string, string>()
  const online = new Map<number, OnlineSession>()

  function open(token: string, userId: number): Login {
    const login = { token, userId, provenUntil: 0, passwordUntil: 0 }
    logins.set(token, login)
    return login
  }

  return {
    online,
    create: (userId: number) => open(`vsl_${userId}_${randomUUID()}`, userId),
    /**
     * Clients keep their tokens on disk, but this server forgets all tokens when it ends. It accepts unknown tokens of
     * the right form, because a restart must not sign developers out.
     */
    find(token: string): Login | null {
      const known = logins.get(token)
      if (known) return known
      const userId = Number(TOKEN.exec(token)?.[1])
      return userId && !revoked.has(token) ? open(token, userId) : null
    },
    revocation: (token: string) => revoked.get(token),
    /** Ends the user's logins, except the one with the token `keep`. Returns the ended tokens. */
    revoke(userId: number, message: string, keep?: string): string[] {
      const tokens = [...logins.values()]
        .filter((login) => login.userId === userId && login.token !== keep)
        .map((login) => login.token)
      for (const token of tokens) {
        logins.delete(token)
        revoked.set(token, message)
      }
      return tokens
    },
    isLive: (session: OnlineSession, connected: boolean) =>
      connected || clock.now() - session.seenAt < SILENCE,
    /** The value with which a client takes over from the session. Clients also recognise their own sessions by it. */
    ownerValue: ({ id, token }: OnlineSession) => createHash('sha256').update(`${token}:${id}`).digest('hex'),
  }
}
