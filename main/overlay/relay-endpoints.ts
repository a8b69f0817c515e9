export interface RelayEndpoint {
  transport: 'tcp' | 'udp' | 'ws' | 'wss'
  /** A name or an address, without brackets. */
  host: string
  port: number
}

const MOST_URLS = 64
const MOST_ENDPOINTS = 4

function parseEndpoint(text: string): RelayEndpoint | null {
  if (!URL.canParse(text)) return null
  const url = new URL(text)
  const transport = url.protocol.slice(0, -1)
  if (transport !== 'tcp' && transport !== 'udp' && transport !== 'ws' && transport !== 'wss') return null
  const host = url.hostname.replace(/^\[(.*)\]$/, '$1')
  // If a `ws` or `wss` address names its default port, `URL` drops the port. It is then read from the text.
  const port = Number(url.port || (/^[^/]*\/\/[^/?#]*:(80|443)(?:[/?#]|$)/.exec(text)?.[1] ?? 0))
  if (!/^[a-z0-9.:-]{1,253}$/i.test(host) || port < 1) return null
  return { transport, host, port }
}

/** Returns the first few different relays of a lease. Addresses that can't be probed are skipped. */
export function parseRelayEndpoints(urls: string[]): RelayEndpoint[] {
  const endpoints = new Map<string, RelayEndpoint>()
  for (const url of urls.slice(0, MOST_URLS)) {
    const endpoint = parseEndpoint(url)
    if (endpoint) endpoints.set(`${endpoint.transport} ${endpoint.host} ${endpoint.port}`, endpoint)
  }
  return [...endpoints.values()].slice(0, MOST_ENDPOINTS)
}
