import { createServer, type Socket } from 'node:net'
import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'
import type { createMethods, Params } from './methods'
import type { HelperScript } from './script'

interface Deps {
  endpoint: string
  token: string
  hello: { version: number; build: string; platform: string; methods: string[] }
  methods: ReturnType<typeof createMethods>
  script: HelperScript
}

interface Request {
  id: number
  method: string
  params?: Params
}

/** Serves the helper's protocol on a socket: one JSON object per line, any number of connections. */
export async function serveHelper({ endpoint, token, hello, methods, script }: Deps) {
  const sockets = new Set<Socket>()

  function serve(socket: Socket) {
    let isGreeted = false
    let purpose: string | undefined
    const send = (frame: object) => {
      if (!socket.destroyed) socket.write(`${JSON.stringify(frame)}\n`)
    }

    async function answer({ method, params = {} }: Request): Promise<unknown> {
      if (method === 'Hello') {
        if (params.token !== token) throw new Error('开发令牌不对')
        isGreeted = true
        purpose = params.purpose as string | undefined
        return hello
      }
      if (!isGreeted) throw new Error('还没有握手')
      const run = hello.methods.includes(method) ? methods[method] : undefined
      if (!run) throw new Error(`不认识的方法 ${method}`)
      return run(params, (event, payload) => send({ event, payload }))
    }

    async function handle(request: Request) {
      const fault = script.takeFault(request.method)
      if (request.method !== 'Hello')
        script.record({ method: request.method, params: request.params ?? {}, purpose })
      if (fault === 'hang') return
      if (fault === 'drop') return void socket.destroy()
      if (fault && 'delayMs' in fault) await pause(fault.delayMs)
      try {
        if (fault && 'error' in fault) throw new Error(fault.error)
        const result = fault && 'result' in fault ? fault.result : await answer(request)
        send({ id: request.id, result })
      } catch (error) {
        send({ id: request.id, error: { message: (error as Error).message } })
      }
    }

    sockets.add(socket)
    socket.on('error', () => {}).on('close', () => sockets.delete(socket))
    // `lines` also emits the errors of the socket. An error without a listener would end the process.
    const lines = createInterface({ input: socket }).on('error', () => {})
    lines.on('line', (line) => void handle(JSON.parse(line) as Request))
  }

  const server = createServer(serve)
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(endpoint, resolve))
  return {
    /** Ends every connection, as if the service had died for a moment. New connections are accepted. */
    dropConnections() {
      for (const socket of sockets) socket.destroy()
    },
    stop() {
      for (const socket of sockets) socket.destroy()
      return new Promise<void>((resolve) => server.close(() => resolve()))
    },
  }
}
