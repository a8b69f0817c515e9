import { getServers } from 'node:dns'
import { networkInterfaces } from 'node:os'
import { withinLimit } from '../../../system/time-limit'
import { windowsTool } from '../../../system/windows-tool'
import type { Fields } from '../../shapes'
import { readCodePage } from '../code-page'
import { thisMachine, type Machine } from '../machine'
import { windowsNetworkSnapshot } from './windows-network'

const QUERY_MS = 2000
const PROXY_MODES = new Set(['DIRECT', 'PROXY', 'HTTPS', 'SOCKS', 'SOCKS4', 'SOCKS5', 'UNAVAILABLE'])

export const listInterfaces = () =>
  Object.entries(networkInterfaces())
    .slice(0, 32)
    .map(([name, addresses = []]) => ({
      name: name.slice(0, 128),
      addresses: addresses
        .slice(0, 8)
        .map(({ address, netmask, family, internal }) => ({ address, netmask, family, internal })),
    }))

/** Returns an empty list if the interfaces can't be read. Some sandboxes forbid it, but the rest is still useful. */
function interfacesOrNone() {
  try {
    return listInterfaces()
  } catch {
    return []
  }
}

async function routeTable(signal: AbortSignal, { platform, env, run }: Machine): Promise<Fields> {
  const [program, args] =
    platform === 'win32' ? [windowsTool(env, 'route.exe'), ['print', '-4']] : ['/usr/sbin/netstat', ['-rn']]
  const options = { timeout: QUERY_MS, maxBuffer: 32_768, encoding: 'latin1', signal } as const
  const { error, stdout } = await run(program, args, options)
  // A VPN may add thousands of routes. The first ones say the most, so a table that was cut off is accepted.
  const isCut = error?.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'
  if (error && !isCut) return { status: 'unavailable' }
  return { status: 'present', text: await readCodePage(stdout), ...(isCut && { truncated: true }) }
}

async function helperService(signal: AbortSignal, { env, run }: Machine): Promise<Fields> {
  const { error, stdout, stderr } = await run(windowsTool(env, 'sc.exe'), ['queryex', 'VostralaHelper'], {
    timeout: QUERY_MS,
    maxBuffer: 8192,
    encoding: 'latin1',
    signal,
  })
  const code = error ? error.code : 0
  return {
    status: error ? 'query_failed' : 'present',
    text: await readCodePage(stdout),
    error: await readCodePage(stderr),
    exit_code: Number.isInteger(code) ? code : null,
  }
}

/** Returns the types of the proxies through which the client reaches its server, without their names. */
async function proxyModes(url: string, resolveProxy: (url: string) => Promise<string>): Promise<string[]> {
  const resolving = (async () => resolveProxy(url))().catch(() => 'UNAVAILABLE')
  const resolution = await withinLimit(QUERY_MS, resolving, 'UNAVAILABLE')
  return resolution
    .split(';')
    .slice(0, 8)
    .map((entry) => entry.trim().split(/\s/, 1)[0]!)
    .filter((mode) => PROXY_MODES.has(mode))
}

/** Describes the machine's network. Never rejects: a part that fails says so in its place. */
export async function collectEnvironment(
  signal: AbortSignal,
  apiOrigin: string,
  resolveProxy: (url: string) => Promise<string>,
  { relatedSoftware = false, targets = [] }: { relatedSoftware?: boolean; targets?: string[] } = {},
  machine: Machine = thisMachine,
): Promise<Fields> {
  const [windowsNetwork, routes, modes, service] = await Promise.all([
    windowsNetworkSnapshot(signal, targets, relatedSoftware, machine),
    routeTable(signal, machine),
    proxyModes(apiOrigin, resolveProxy),
    machine.platform === 'win32' ? helperService(signal, machine) : null,
  ])
  return {
    windows_network: windowsNetwork,
    ...(service && { helper_service: service }),
    captured_at: new Date().toISOString(),
    interfaces: interfacesOrNone(),
    node_dns_servers: getServers(),
    routes,
    proxy_modes: modes,
  }
}
