/*
 * Runs sign-ins and account bindings through outside providers as tickets. `start` creates a
 * pending ticket and returns the address of its page; the client then polls the ticket while
 * `approve` or `deny` settles it. `ownerId` decides what approval does: null signs a user in,
 * anything else adds an identity to that account.
 */
import { randomUUID } from 'node:crypto'
import type { OAuthProvider, OAuthStart, OAuthTicket } from '@vostrala/api/records/account'
import type { LoginResponse } from '@vostrala/api/records/session'
import { renderSVG } from 'uqr'
import { Reply } from '../http/call'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { MINUTE } from '../world/clock'
import type { SignIn } from './sign-in'

export const providers: OAuthProvider[] = [
  { provider: 'qq', label: 'QQ', can_login: true },
  { provider: 'wechat', label: '微信', can_login: true },
  { provider: 'steam', label: 'Steam', can_login: false },
]

interface Ticket {
  id: string
  provider: string
  /** The account that gets the identity. Null if the ticket is for a sign-in. */
  ownerId: number | null
  until: number
  /**
   * Starts as 'pending'. The other values are results that polling reports to the client.
   */
  status: 'pending' | 'done' | 'failed' | 'expired'
  message?: string
  /**
   * Set by approving a sign-in ticket and handed out by the polling route.
   */
  login?: LoginResponse
}

/** Authorisations by outside providers. This server also has pages that stand in for theirs. */
export function createOAuth(
  world: World,
  api: Routes,
  site: Routes,
  signIn: SignIn,
  localOrigin: () => string,
) {
  const tickets = new Map<string, Ticket>()
  const find = (id: string) => tickets.get(id) ?? refuse(404, 'ticket_gone', '授权已失效，请重新发起')
  const addressOf = (id: string) => `${localOrigin()}/authorize/${id}`

  function start(provider: string, ownerId: number | null): OAuthStart {
    if (!providers.some((entry) => entry.provider === provider)) {
      refuse(404, 'provider_unknown', '不支持这种登录方式')
    }
    const id = randomUUID()
    tickets.set(id, { id, provider, ownerId, until: world.clock.now() + 5 * MINUTE, status: 'pending' })
    // The code in the picture holds the same address, so opening it by hand replaces the scan.
    if (provider === 'wechat') world.log(`to play WeChat, open ${addressOf(id)}`)
    return {
      ticket_id: id,
      auth_url: addressOf(id),
      qr_url: provider === 'wechat' ? `/media/authorize/${id}.svg` : '',
    }
  }

  api.open('GET /public/oauth/providers', () => ({ items: providers }))
  api.open('POST /auth/oauth/{provider}/start', (call) => start(call.param('provider'), null))
  api.signedIn('POST /me/identities/{provider}/start', (call, user) => start(call.param('provider'), user.id))
  api.open('GET /auth/oauth/ticket/{id}', (call): OAuthTicket => {
    const ticket = find(call.param('id'))
    // Expiry is noticed when the client polls; no timer runs. A ticket that is already settled
    // keeps its status after its time is up.
    if (ticket.status === 'pending' && ticket.until <= world.clock.now()) ticket.status = 'expired'
    const { status, message, login } = ticket
    return { status, message, login }
  })
  site.open('GET /media/authorize/{id}.svg', (call) => {
    // Goes through `find` first, so an unknown id gets a 404 instead of a code that leads nowhere.
    const picture = renderSVG(addressOf(find(call.param('id')).id))
    return new Reply(200, { 'Content-Type': 'image/svg+xml' }, picture)
  })

  return {
    /** Signs the given account in, or binds the provider to the account that asked. */
    approve(id: string, userId?: number) {
      const ticket = find(id)
      // The ticket's owner wins, so `userId` matters just for sign-ins, where it is required.
      const user = world.user(ticket.ownerId ?? userId ?? null)
      if (!user) throw new Error('name the account that signs in')
      if (ticket.ownerId === null) ticket.login = signIn.enter(user)
      else {
        const label = providers.find((entry) => entry.provider === ticket.provider)?.label ?? ''
        // Binding the same provider again replaces the earlier identity.
        user.identities.set(ticket.provider, {
          nickname: `${label}用户${user.id}`,
          bound_at: world.clock.iso(),
        })
      }
      ticket.status = 'done'
    },
    // Changes the stored ticket in place, so the next poll sees the failure and its message.
    deny: (id: string, message = '你取消了授权') =>
      void Object.assign(find(id), { status: 'failed', message }),
    isLogin: (id: string) => find(id).ownerId === null,
  }
}

export type OAuth = ReturnType<typeof createOAuth>
