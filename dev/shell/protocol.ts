import type { CustomScheme, Protocol } from 'electron'
import { app } from './app'
import { complete } from './missing'
import { rulesChanged } from './rules'

type Handler = Parameters<Protocol['handle']>[1]

export type SessionProtocol = ReturnType<typeof createProtocol>

/** The application's own schemes, which the main process answers. Pages can show their pictures, but not fetch them. */
export function createProtocol() {
  const handlers = new Map<string, Handler>()
  const protocol = {
    handle(scheme: string, handler: Handler) {
      if (handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`)
      if (/^(https?|file|data|about|blob)$/.test(scheme))
        throw new Error(`The stand-in shell can't answer ${scheme}:`)
      handlers.set(scheme, handler)
      rulesChanged()
    },
    unhandle(scheme: string) {
      handlers.delete(scheme)
      rulesChanged()
    },
    isProtocolHandled: (scheme: string) => handlers.has(scheme),
    registerSchemesAsPrivileged(_schemes: CustomScheme[]) {
      // The privileges have no effect in this stand-in. It only refuses a call that comes too late, as the shell does.
      if (app.isReady())
        throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready')
    },
  } satisfies Pick<Protocol, 'handle' | 'unhandle' | 'isProtocolHandled' | 'registerSchemesAsPrivileged'>
  return Object.assign(complete('protocol', protocol), { handlers })
}
