import dns from 'node:dns/promises'
import { request as httpRequest } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import tcp, { connect as connectTcp, type NetConnectOpts, type Socket } from 'node:net'
import { connect as connectTls } from 'node:tls'
import type { ClientRequestConstructorOptions, Net } from 'electron'
import { complete } from './missing'
import { session } from './session'
import { settings } from './settings'

interface Target {
  protocol: string
  hostname: string
  port: string
}

/**
 * Makes connections of Node.js to the mapped hosts go to their local ports, and trust the certificate there. For
 * `fetch`, this replaces its agent by a new one of the same class. Other hosts aren't affected.
 */
export function mapHosts() {
  const slot = Symbol.for('undici.globalDispatcher.1')
  const globals = globalThis as unknown as Record<
    symbol,
    object & { constructor: new (options: object) => object }
  >
  // Node.js creates the agent only when a part of `fetch` is first used, so `Response` is read here.
  Reflect.get(globalThis, 'Response')
  const Agent = globals[slot]?.constructor
  if (!Agent) throw new Error('This Node.js keeps its HTTP agent elsewhere: hosts can not be mapped')
  globals[slot] = new Agent({ connect: connectMapped }) as (typeof globals)[symbol]
  mapSystemCalls()
}

function connectMapped(
  { protocol, hostname, port }: Target,
  done: (error: Error | null, socket: Socket) => void,
) {
  const local = settings.hosts[hostname]
  const place = local
    ? { host: '127.0.0.1', port: local }
    : { host: hostname, port: Number(port) || (protocol === 'https:' ? 443 : 80) }
  const trust = local && settings.certificate ? { ca: settings.certificate.cert } : {}
  const isTls = protocol === 'https:'
  const socket = isTls ? connectTls({ ...place, ...trust, servername: hostname }) : connectTcp(place)
  socket.once(isTls ? 'secureConnect' : 'connect', () => done(null, socket))
  socket.once('error', (error) => done(error, socket))
}

/** Maps the hosts also for code that looks up an address or opens a plain connection by itself. */
function mapSystemCalls() {
  const { lookup } = dns
  const { connect } = tcp
  Object.assign(dns, {
    lookup: (hostname: string, ...rest: []) =>
      lookup(hostname in settings.hosts ? '127.0.0.1' : hostname, ...rest),
  })
  Object.assign(tcp, {
    connect(options: NetConnectOpts, ...rest: []) {
      const port = 'host' in options && settings.hosts[options.host ?? '']
      return connect(port ? { ...options, host: '127.0.0.1', port } : options, ...rest)
    },
  })
  syncBuiltinESMExports()
}

/** Replaces the shell's HTTP client by that of Node.js. Libraries accept it, but it doesn't follow redirects. */
function request(options: ClientRequestConstructorOptions) {
  const { protocol = 'http:', hostname = '', port = '', method, path, headers } = options
  return httpRequest({
    hostname,
    port,
    defaultPort: protocol === 'https:' ? 443 : 80,
    method,
    path,
    headers,
    createConnection: (_options, done) => void connectMapped({ protocol, hostname, port: `${port}` }, done),
  })
}

export const net = complete('net', {
  fetch: (input: string | Request, init?: RequestInit) => session.defaultSession.fetch(input, init),
  request: request as unknown as Net['request'],
  isOnline: () => true,
  online: true,
} satisfies Pick<Net, 'fetch' | 'request' | 'isOnline' | 'online'>)
