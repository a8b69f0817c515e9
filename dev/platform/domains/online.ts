/*
 * Keeps one client id per user in `logins.online`. A client claims the place with POST and gives
 * it up with DELETE, and the hub closes the connection of whichever client loses it.
 */
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'

/** A user is online through one client at a time. */
export function onlineRoutes(world: World, api: Routes) {
  const { logins, hub, clock } = world

  api.signedIn('POST /auth/client-online', (call, user, login) => {
    const id = call.text('id')
    if (!id || id.length > 128) refuse(400, 'invalid_argument', '在线会话不合法')
    const current = logins.online.get(user.id)
    if (current && current.id !== id) {
      const expected = logins.ownerValue(current)
      // A live owner gives way when the request repeats the `expected` value that the 409 answer
      // carried, so a takeover needs a second, deliberate request. An owner that is no longer live
      // is replaced at once.
      if (logins.isLive(current, hub.isOnline(user.id)) && call.text('expected') !== expected) {
        refuse(409, 'client_online_conflict', '账号已在其他客户端在线', { expected })
      }
      hub.close(user.id, 4001, 'taken over', current.id)
    }
    logins.online.set(user.id, { id, token: login.token, seenAt: clock.now() })
    return { id }
  })

  api.signedIn('DELETE /auth/client-online', (_call, user) => {
    const current = logins.online.get(user.id)
    logins.online.delete(user.id)
    if (current) hub.close(user.id, 1000, 'signed out', current.id)
  })

  api.signedIn('POST /me/client-lifecycle', () => ({}))
}
