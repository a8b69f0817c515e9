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
 * Node.js keeps its HTTP client's agent here. A new one of the same class connects the mapped hosts to their local
 * ports and trusts their certificate; every other host stays as it is.
 */
export function mapHosts() {
  const slot = Symbol.for('undici.globalDispatcher.1')
  const globals = globalThis as unknown as Record<
    symbol,
    object & { constructor: new (options: object) => object }
  >
  // The client is loaded with its first use, and the agent with it.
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

/** The same for what asks the system itself: the address of a mapped host, and a plain connection to it. */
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

/** The older client, with events. Node.js has one so like it that libraries take either; it follows no redirect. */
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
