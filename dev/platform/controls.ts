import type { Push } from '@vostrala/ws-protocol'
import type { MediaServer } from '../media'
import type { Catalog } from './domains/catalog'
import type { ChatControls } from './domains/chat/controls'
import type { Clubs } from './domains/clubs/routes'
import type { Diagnostics } from './domains/diagnostics'
import type { Events } from './domains/events'
import { endMemberships, grantMembership, grantTickets, ticketBalance } from './domains/grants'
import type { OAuth } from './domains/oauth'
import type { Orders } from './domains/orders'
import type { Qr } from './domains/qr'
import type { Referrals } from './domains/referrals'
import type { Releases } from './domains/releases'
import type { Repairs } from './domains/repairs'
import type { Rewards } from './domains/rewards'
import type { Entry } from './domains/rooms/entry'
import { mediaIdentity } from './domains/rooms/media-server'
import type { Teammates } from './domains/rooms/teammates'
import type { SocialControls } from './domains/social'
import type { Support } from './domains/support'
import type { Telemetry } from './domains/telemetry'
import type { Faults } from './http/faults'
import type { Journal } from './http/journal'
import type { World } from './world'
import { currentTotpCode } from './world/totp'

interface ControlParts {
  world: World
  faults: Faults
  journal: Journal
  setDown: (down: boolean) => void
  diagnostics: Diagnostics
  qr: Qr
  oauth: OAuth
  rooms: Entry
  teammates: Teammates
  chat: ChatControls
  social: SocialControls
  media: MediaServer
  orders: Orders
  clubs: Clubs
  events: Events
  referrals: Referrals
  rewards: Rewards
  support: Support
  catalog: Catalog
  releases: Releases
  repairs: Repairs
  telemetry: Telemetry
}

/** Functions with which tests and start scripts control the platform, without the client's knowledge. */
export function createControls(parts: ControlParts) {
  const { world, faults, journal, setDown, diagnostics, rooms, orders } = parts
  const { fail, garble, hang, drop, slow, holdReply, loseReply, struck, abandoned, clear } = faults
  const { qr, oauth, rewards, support, catalog, releases, repairs, telemetry } = parts
  return {
    /** Sends any push to every client of the user. */
    push: (userId: number, frame: Push) => world.hub.push(userId, frame),
    /** Closes the user's sockets with a code of the realtime service. */
    closeSocket: (userId: number, code: number, reason?: string) => world.hub.close(userId, code, reason),
    /** Whether the realtime service refuses new connections. The API still works. */
    refuseSockets: (on: boolean) => void (world.settings.refuseSockets = on),
    /**
     * Holds back all data on the open sockets, in both directions, while both ends believe that the connection works.
     * `flow` ends this and delivers the data. New sockets aren't affected.
     */
    stallSockets: world.hub.stall,
    flow: world.hub.flow,
    /** Whether a client of the user receives pushes. */
    isConnected: (userId: number) => world.hub.isHeard(userId),
    /** Ends all logins of the user, as a changed password elsewhere does. */
    revoke(userId: number, message = '登录已失效，请重新登录') {
      world.logins.revoke(userId, message)
      world.hub.close(userId, 4003, message)
    },

    /** Makes the next calls of a route like "POST /orders" or "act.message.send" fail or wait. `clear` ends this. */
    next: { fail, garble, hang, drop, slow, holdReply, loseReply, struck, abandoned, clear },
    /** Makes the platform unreachable until `up` is called. Its address stays the same. */
    down: () => setDown(true),
    up: () => setDown(false),
    /** The last requests with their content and the status of their answer, oldest first. */
    requests: journal.requests,
    /** Routes that clients have called but the platform doesn't have, for example "GET /rooms/{id}". */
    unknownRoutes: journal.unknown,

    /** Moves the server's clock forward by milliseconds. */
    jumpClock: world.clock.jump,
    /** The code that was last sent to a phone number or e-mail address. */
    sentCode: world.codes.last,
    /** A code from the user's authenticator that hasn't been used yet. */
    totpCode(userId: number): string {
      const totp = world.user(userId)?.totp
      if (!totp) throw new Error(`user ${userId} has no authenticator`)
      return currentTotpCode(totp.secret, totp.usedStep, world.clock.now())
    },
    requireCaptcha: (on: boolean) => void (world.settings.captcha = on),
    setRealnameKind: (kind: 'two-factor' | 'face') => void (world.settings.realname = kind),

    qr,
    oauth,
    rooms,
    teammates: parts.teammates,
    chat: parts.chat,
    social: parts.social,
    media: {
      members: parts.media.members,
      /** Breaks the user's media connections. The client connects again by itself. */
      cut: (userId: number) => parts.media.cut(mediaIdentity(userId)),
      /** Ends the user's media connections. The client doesn't connect again. */
      remove: (userId: number) => parts.media.remove(mediaIdentity(userId)),
    },
    pay: (orderNo: string) => void orders.pay(orderNo),
    commerce: {
      orders: orders.of,
      endOrder: orders.end,
      endMemberships: (userId: number, inMs?: number) => endMemberships(world, userId, inMs),
      /** Gives membership time, as a reward or a purchase on another device does. */
      grantMembership: (userId: number, clubId: number, days: number) =>
        grantMembership(world, userId, clubId, days),
      grantTickets: (userId: number, quantity: number) =>
        grantTickets(world, userId, quantity, 'admin_adjust', '人工发放'),
      ticketBalance: (userId: number) => ticketBalance(world, userId),
    },
    clubs: parts.clubs,
    events: parts.events,
    referrals: parts.referrals,
    rewards,
    support,
    catalog,
    releases,
    repairs,
    telemetry,
    /** What clients reported about themselves, the oldest first. */
    diagnosticReports: diagnostics.reports,
    answerDiagnosticReports: diagnostics.answerNext,
  }
}

export type Controls = ReturnType<typeof createControls>
