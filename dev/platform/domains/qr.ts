import { randomUUID } from 'node:crypto'
import type { PhoneRecord, QrLoginState, QrLoginTicket } from '@vostrala/api/records/account'
import type { LoginResponse } from '@vostrala/api/records/session'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { SECOND } from '../world/clock'
import type { User } from '../world/people'
import type { SignIn } from './sign-in'

interface Ticket {
  id: string
  secret: string
  /** The account that a phone signs in to. Null if the phone signs a desktop in. */
  ownerId: number | null
  until: number
  status: 'pending' | 'scanned' | 'approved' | 'done' | 'denied'
  phone?: PhoneRecord
  /** When the phone has finished its own sign-in. */
  doneAt?: number
  approvedBy?: User
  login?: LoginResponse
}

const LIFE = 120 * SECOND
const DEFAULT_PHONE: PhoneRecord = {
  platform: 'android',
  version: '2.3.0',
  ip: '203.0.113.9',
  ip_location: '上海',
}

/** Sign-in by QR code in both directions: a phone signs a desktop in, or a desktop signs a phone in. */
export function createQr(world: World, api: Routes, signIn: SignIn, localOrigin: () => string) {
  const tickets = new Map<string, Ticket>()
  const expired = (ticket: Ticket) => ticket.status !== 'approved' && ticket.until <= world.clock.now()

  function find(id: string): Ticket {
    return tickets.get(id) ?? refuse(404, 'ticket_gone', '二维码已失效')
  }

  function create(ownerId: number | null): QrLoginTicket {
    const id = randomUUID()
    const secret = randomUUID()
    tickets.set(id, { id, secret, ownerId, until: world.clock.now() + LIFE, status: 'pending' })
    // No real phone can reach this server, so the address leads to a page that acts as the phone.
    const url = `${localOrigin()}/phone/${id}`
    world.log(`to play the phone, open ${url}`)
    return { id, secret, url, expires_in: LIFE / SECOND }
  }

  api.open('POST /auth/qr/desktop', () => create(null))

  api.open('POST /auth/qr/{id}/poll', (call): QrLoginState => {
    const ticket = find(call.param('id'))
    if (ticket.secret !== call.text('secret')) refuse(400, 'ticket_secret_wrong', '二维码已失效')
    if (expired(ticket)) return { status: 'expired' }
    if (ticket.approvedBy && !ticket.login) {
      ticket.login = signIn.enter(ticket.approvedBy)
      ticket.status = 'done'
    }
    const { status, phone, login } = ticket
    return { status, phone, login }
  })

  api.signedIn('POST /me/qr/mobile', (_call, user) => {
    const { id, url, expires_in } = create(user.id)
    return { id, url, expires_in }
  })

  api.signedIn('GET /auth/qr/{id}', (call, user): QrLoginState => {
    const ticket = find(call.param('id'))
    if (ticket.ownerId !== user.id || expired(ticket)) refuse(404, 'ticket_gone', '二维码已失效')
    if (ticket.doneAt !== undefined && ticket.doneAt <= world.clock.now()) ticket.status = 'done'
    return { status: ticket.status, phone: ticket.phone }
  })

  api.signedIn('POST /auth/qr/{id}/confirm', (call, user) => {
    const ticket = find(call.param('id'))
    if (ticket.ownerId !== user.id || expired(ticket)) refuse(404, 'ticket_gone', '二维码已失效')
    if (ticket.status !== 'scanned') refuse(400, 'ticket_not_scanned', '手机还没有扫码')
    ticket.status = call.flag('approve') ? 'approved' : 'denied'
    if (ticket.status === 'approved') ticket.doneAt = world.clock.now() + SECOND
    return {}
  })

  return {
    /** Ids of the codes that a phone can still scan or approve, newest last. */
    open: () =>
      [...tickets.values()]
        .filter((ticket) => !expired(ticket) && ['pending', 'scanned'].includes(ticket.status))
        .map((ticket) => ticket.id),
    scan(id: string, phone: PhoneRecord = DEFAULT_PHONE) {
      const ticket = find(id)
      Object.assign(ticket, { status: 'scanned', phone })
      if (ticket.ownerId !== null) world.hub.push(ticket.ownerId, { type: 'push.qr.scanned', ticket_id: id })
    },
    /** The phone confirms that this desktop may use the given account. */
    approve(id: string, userId: number) {
      const user = world.user(userId)
      if (!user) throw new Error(`no user ${userId}`)
      Object.assign(find(id), { status: 'approved', approvedBy: user })
    },
    deny: (id: string) => void (find(id).status = 'denied'),
    isForPhone: (id: string) => find(id).ownerId !== null,
  }
}

export type Qr = ReturnType<typeof createQr>
