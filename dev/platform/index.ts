import { createControls, type Controls } from './controls'
import { accountRoutes } from './domains/account'
import { authRoutes } from './domains/auth'
import { captchaRoutes } from './domains/captcha'
import { createCatalog } from './domains/catalog'
import { createChatControls } from './domains/chat/controls'
import { answerByThemselves } from './domains/chat/lively'
import { chatRoutes } from './domains/chat/routes'
import { createChat } from './domains/chat/service'
import { stewardRoutes } from './domains/chat/steward'
import { createCheckins } from './domains/clubs/checkins'
import { createClubs } from './domains/clubs/routes'
import { createDiagnostics } from './domains/diagnostics'
import { createEvents } from './domains/events'
import { growthRoutes } from './domains/growth'
import { identityRoutes } from './domains/identities'
import { mfaRoutes } from './domains/mfa'
import { createOAuth } from './domains/oauth'
import { onlineRoutes } from './domains/online'
import { createOrders } from './domains/orders'
import { peopleRoutes } from './domains/people'
import { createQr } from './domains/qr'
import { createRealname } from './domains/realname'
import { redeemRoutes } from './domains/redeem'
import { createReferrals } from './domains/referrals'
import { createReleases } from './domains/releases'
import { createRepairs } from './domains/repairs'
import { createRewards } from './domains/rewards'
import { roomRoutes } from './domains/rooms'
import { startMediaServer } from './domains/rooms/media-server'
import { createSignIn } from './domains/sign-in'
import { socialRoutes } from './domains/social'
import { createStepUp } from './domains/step-up'
import { createSupport } from './domains/support'
import { createTelemetry } from './domains/telemetry'
import { createFaults } from './http/faults'
import { createJournal } from './http/journal'
import { createRoutes } from './http/routes'
import { createServer } from './http/server'
import { localPages } from './pages/local'
import { partnerRoutes } from './pages/partners'
import { startRelay } from './relay'
import { createHub } from './socket/hub'
import { serveSocket } from './socket/server'
import { createWorld } from './world'
import type { DemoAccount } from './world/people'
import type { NetworkPeer } from './world/teammates'

export type { Controls } from './controls'
export type { DemoAccount } from './world/people'
export { platformHosts } from './pages/partners'
export { teammates, type NetworkPeer, type Teammate } from './world/teammates'

export interface Platform {
  port: number
  /** Accounts to sign in with, for printing. */
  accounts: DemoAccount[]
  controls: Controls
  /** Returns the people whom the simulated net core finds in a network. `config` comes from the network's lease. */
  networkPeers: (config: Record<string, unknown>) => NetworkPeer[]
  stop(): Promise<void>
}

interface PlatformOptions {
  tls?: { key: string; cert: string }
  port?: number
  log?: (line: string) => void
  /** Teammates act by themselves, at a human pace. Otherwise they do only what `controls` tells them. */
  lively?: boolean
}

/** Starts the whole platform on this machine: API, realtime service, pictures and partners. */
export async function startPlatform({
  tls,
  port = 0,
  log = () => {},
  lively = false,
}: PlatformOptions = {}): Promise<Platform> {
  const scheme = tls ? 'https' : 'http'
  let address = port
  /** Where a browser outside the client reaches this server. */
  const localOrigin = () => `${scheme}://127.0.0.1:${address}`

  const relay = await startRelay()
  const world = createWorld(createHub(), log, lively, relay.address)
  const api = createRoutes()
  const site = createRoutes()
  const faults = createFaults()
  const journal = createJournal(log)

  site.open('GET /healthz', () => ({ status: 'ok' }))
  const captcha = captchaRoutes(world, api, site)
  const signIn = createSignIn(world)
  authRoutes(world, api, signIn, captcha)
  onlineRoutes(world, api)
  const qr = createQr(world, api, signIn, localOrigin)
  const oauth = createOAuth(world, api, site, signIn, localOrigin)
  const stepUp = createStepUp(world, api)
  mfaRoutes(world, api, stepUp)
  identityRoutes(world, api, stepUp)
  accountRoutes(world, api, site)
  const realname = createRealname(world, api, localOrigin)

  const checkins = createCheckins(world)
  const chat = createChat(world, checkins)
  chatRoutes(world, api, chat)
  stewardRoutes(world, api, chat)
  const chatControls = createChatControls(world, chat)
  answerByThemselves(world, chat, chatControls)
  peopleRoutes(world, api)
  const social = socialRoutes(world, api)
  growthRoutes(world, api)
  const clubs = createClubs(world, api, chat, checkins)
  const events = createEvents(world, api, site)
  const media = startMediaServer(world, site)
  const rooms = roomRoutes(world, api, chat, media)

  const orders = createOrders(world, api)
  redeemRoutes(world, api)
  const referrals = createReferrals(world, api)
  const rewards = createRewards(world, api)
  const support = createSupport(world, api)
  const catalog = createCatalog(world, api, site)
  const releases = createReleases(api)
  const repairs = createRepairs(world, api)
  const diagnostics = createDiagnostics(world, api, site, localOrigin)
  const telemetry = createTelemetry(site)
  localPages(world, api, site, { qr, oauth, realname })

  const hosts = partnerRoutes(world, orders)
  const server = createServer({ tls, world, api, site, hosts, faults, journal })
  serveSocket(server.server, scheme, world, chat, rooms.voice, media, faults)
  address = await server.listen(port)

  return {
    port: address,
    accounts: world.accounts,
    controls: createControls({
      world,
      faults,
      journal,
      setDown: server.setDown,
      diagnostics,
      qr,
      oauth,
      rooms: rooms.entry,
      teammates: rooms.teammates,
      chat: chatControls,
      social,
      media,
      orders,
      clubs,
      events,
      referrals,
      rewards,
      support,
      catalog,
      releases,
      repairs,
      telemetry,
    }),
    networkPeers: rooms.network.peers,
    async stop() {
      faults.clear()
      world.life.stop()
      rooms.network.stop()
      relay.stop()
      await media.stop()
      await server.close()
    },
  }
}
