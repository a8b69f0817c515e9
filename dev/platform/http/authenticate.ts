/*
 * Turns the bearer token of a request into a login and its user, or refuses the request.
 */
import type { World } from '../world'
import type { Login } from '../world/logins'
import type { User } from '../world/people'
import type { Call } from './call'
import { refuse } from './refusal'

/**
 * Gives null both for an unknown token and for a login whose user no longer exists.
 */
export function loginOf(world: World, token: string): { login: Login; user: User } | null {
  const login = world.logins.find(token)
  const user = world.user(login?.userId ?? null)
  return login && user ? { login, user } : null
}

/** Returns the caller's login. Refuses an invalid token, and a client that another client has replaced. */
export function authenticate(world: World, call: Call): { login: Login; user: User } {
  const token = call.header('authorization').replace(/^Bearer /, '')
  if (!token) refuse(401, 'unauthorized', '请先登录')
  const found = loginOf(world, token)
  if (!found) {
    // Undefined means there is no record of a revocation. Otherwise the recorded reason becomes
    // the message the user sees.
    const reason = world.logins.revocation(token)
    return reason === undefined
      ? refuse(401, 'unauthorized', '登录凭据无效')
      : refuse(401, 'session_revoked', reason)
  }
  const onlineId = call.header('x-client-online')
  // The request that brings a client online is exempt, because its id can't be the current one
  // yet.
  const entering = call.method === 'POST' && call.path === '/auth/client-online'
  if (onlineId && !entering) {
    const session = world.logins.online.get(found.user.id)
    // A missing session is refused as well as a different one. A match refreshes the time the
    // client was last seen.
    if (session?.id !== onlineId) refuse(401, 'client_offline', '账号已在其他客户端登录')
    session.seenAt = world.clock.now()
  }
  return found
}
