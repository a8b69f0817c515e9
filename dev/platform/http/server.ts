import { randomBytes } from 'node:crypto'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import https from 'node:https'
import type { AddressInfo, Socket } from 'node:net'
import { gunzipSync } from 'node:zlib'
import type { World } from '../world'
import { authenticate } from './authenticate'
import { Call, Reply } from './call'
import type { Faults } from './faults'
import type { Journal } from './journal'
import { Refusal } from './refusal'
import type { Routes } from './routes'
import { toWire } from './wire'

const API_BASE = '/api/v1'
const BODY_LIMIT = 64 * 1024 * 1024
const GATEWAY_TIMEOUT = new Reply(504, { 'Content-Type': 'text/html' }, 'Gateway Timeout')

/** The headers that the real platform lets pages send and read. All others must fail here, too. */
const ALLOWED = 'Authorization, Content-Type, X-Client-Online, X-Overlay-Backends, X-Verification-Session'
const EXPOSED = 'Retry-After, X-Request-Id, X-Verification-Session, Date'

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > BODY_LIMIT) throw new Refusal(413, 'too_large', '上传内容过大')
    chunks.push(chunk)
  }
  const body = Buffer.concat(chunks)
  return request.headers['content-encoding'] === 'gzip' ? gunzipSync(body) : body
}

interface ServerParts {
  tls?: { key: string; cert: string }
  world: World
  /** The routes below the API base. */
  api: Routes
  /** All other routes of this origin, by their full path. */
  site: Routes
  /** Returns the routes of another host that the client's resolver leads here. Null for the platform itself. */
  hosts: (hostname: string) => Routes | null
  faults: Faults
  journal: Journal
}

export function createServer({ tls, world, api, site, hosts, faults, journal }: ServerParts) {
  const connections = new Set<Socket>()
  let down = false

  async function run(call: Call, routes: Routes): Promise<unknown> {
    const garbled = await faults.strike(call)
    if (garbled) return garbled
    const found = routes.find(call.method, call.path)
    if (!found) {
      if (routes !== api) throw new Refusal(404, 'not_found', '页面不存在')
      journal.missing(call)
      return call.method === 'GET' ? { items: [] } : {}
    }
    call.params = found.params
    if (found.route.access === 'open') return found.route.handler(call)
    const { user, login } = authenticate(world, call)
    return found.route.handler(call, user, login)
  }

  function write(response: ServerResponse, result: unknown, origin: string): number {
    if (result instanceof Reply) response.writeHead(result.status, result.headers).end(result.body)
    else if (result === undefined) response.writeHead(204).end()
    else response.writeHead(200, { 'Content-Type': 'application/json' }).end(toWire(result, origin))
    return response.statusCode
  }

  function refused(error: unknown): Reply {
    if (!(error instanceof Refusal)) world.log(`failed: ${error instanceof Error ? error.stack : error}`)
    const { status, code, message, fields, headers } =
      error instanceof Refusal ? error : new Refusal(500, 'internal', '服务器开小差了')
    const body = JSON.stringify({ error: { code, message, fields } })
    return new Reply(status, { 'Content-Type': 'application/json', ...headers }, body)
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const origin = `${tls ? 'https' : 'http'}://${request.headers.host ?? 'localhost'}`
    response.setHeader('Date', new Date(world.clock.now()).toUTCString())
    response.setHeader('X-Request-Id', randomBytes(16).toString('hex'))
    response.setHeader('Access-Control-Allow-Origin', '*')
    response.setHeader('Access-Control-Expose-Headers', EXPOSED)
    let url: URL
    try {
      url = new URL(request.url ?? '/', origin)
    } catch {
      return response.writeHead(400).end()
    }
    if (request.method === 'OPTIONS') {
      const extra = url.pathname.startsWith('/stats/') ? ', x-umami-cache' : ''
      response.setHeader('Access-Control-Allow-Headers', ALLOWED + extra)
      response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, PATCH, DELETE')
      response.setHeader('Access-Control-Max-Age', '600')
      return response.writeHead(204).end()
    }
    const isApi = url.pathname.startsWith(`${API_BASE}/`)
    const path = isApi ? url.pathname.slice(API_BASE.length) : url.pathname
    const routes = hosts(url.hostname) ?? (isApi ? api : site)
    let call: Call
    try {
      const bytes = await readBody(request)
      call = new Call(request.method ?? 'GET', path, url.searchParams, request.headers, bytes, origin)
    } catch (error) {
      return write(response, refused(error), origin)
    }
    const entry = journal.begin(call)
    response.on('close', () => response.writableFinished || faults.hungUp(call))
    const result = await run(call, routes).catch(refused)
    const arrives = await faults.letsReplyThrough(call)
    entry.status = write(response, arrives ? result : GATEWAY_TIMEOUT, origin)
  }

  const handler = (request: IncomingMessage, response: ServerResponse) => void answer(request, response)
  const server = tls ? https.createServer(tls, handler) : http.createServer(handler)
  server.on('connection', (socket: Socket) => {
    if (down) return void socket.destroy()
    connections.add(socket)
    socket.on('close', () => connections.delete(socket))
  })
  const cutAll = () => connections.forEach((socket) => socket.destroy())

  return {
    server,
    listen: (port: number) =>
      new Promise<number>((resolve, reject) => {
        server.once('error', reject)
        server.listen(port, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
      }),
    /** Keeps the port while down, so that the platform can come back at the same address. */
    setDown(value: boolean) {
      down = value
      if (down) cutAll()
    },
    close: () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve())
        cutAll()
      }),
  }
}
