import { createSocket, type Socket } from 'node:dgram'
import { lookup } from 'node:dns/promises'
import { once } from 'node:events'
import { connect, isIP, isIPv6, type AddressInfo } from 'node:net'
import type { RelayEndpoint } from '../../../overlay/relay-endpoints'
import { errorCodeOf } from '../../../system/error-code'
import { untilAborted } from '../../../system/until-aborted'

const MOST_ENDPOINTS = 4
const CONNECT_LIMIT_MS = 4000
const ECHO_LIMIT_MS = 1200
const ECHOES = 3
/** The text "VSLP". */
const ECHO_MAGIC = 0x56534c50
/** The port of the net core itself, and the port of its relay's echo service. */
const [CORE_PORT, CORE_ECHO_PORT] = [11_010, 11_011]

interface RelayEndpointProbe extends RelayEndpoint {
  captured_at: string
  scope: 'direct_socket_probe_not_core_handshake'
  status: 'connected' | 'responded' | 'timeout' | 'failed' | 'cancelled'
  dns?: 'not_required' | 'resolved'
  resolved_ip?: string
  probe_port?: number
  source_address?: string
  source_port?: number
  udp_sent?: number
  udp_received?: number
  udp_loss_pct?: number
  udp_rtt_ms?: number
  error_code?: string
  stage?: 'dns' | 'tcp_connect' | 'udp_echo'
  elapsed_ms: number
}

type Findings = Partial<RelayEndpointProbe>

const tenths = (value: number) => Math.round(value * 10) / 10

/** Returns the host's address. Also writes it to `findings`, so that it is reported even if the probe fails later. */
async function resolveHost(host: string, findings: Findings, signal: AbortSignal): Promise<string> {
  const isAddress = isIP(host) !== 0
  const address = isAddress ? host : (await untilAborted(signal, lookup(host))).address
  Object.assign(findings, { dns: isAddress ? 'not_required' : 'resolved', resolved_ip: address })
  return address
}

async function tcpConnectProbe({ host, port }: RelayEndpoint, findings: Findings, signal: AbortSignal) {
  const socket = connect({ host: await resolveHost(host, findings, signal), port })
  // Without a listener, an error after the connection is made would end the client.
  socket.on('error', () => {})
  try {
    await once(socket, 'connect', { signal })
    const { address, port: localPort } = socket.address() as AddressInfo
    Object.assign(findings, { status: 'connected', source_address: address, source_port: localPort })
  } finally {
    socket.destroy()
  }
}

function echoDatagram(sequence: number) {
  const datagram = Buffer.alloc(16)
  datagram.writeUInt32BE(ECHO_MAGIC, 0)
  datagram.writeUInt32BE(sequence, 4)
  return datagram
}

/** Resolves when every datagram has come back. `roundTrips` gets the time of each as soon as it arrives. */
const exchangeEchoes = (socket: Socket, roundTrips: number[]) =>
  new Promise<void>((resolve, reject) => {
    const outstanding = new Map<number, number>()
    socket.on('error', reject)
    socket.on('message', (reply) => {
      if (reply.length < 8 || reply.readUInt32BE(0) !== ECHO_MAGIC) return
      const sequence = reply.readUInt32BE(4)
      const sentAt = outstanding.get(sequence)
      if (sentAt === undefined) return
      outstanding.delete(sequence)
      roundTrips.push(tenths(performance.now() - sentAt))
      if (outstanding.size === 0) resolve()
    })
    for (let sequence = 0; sequence < ECHOES; sequence++) {
      outstanding.set(sequence, performance.now())
      // Without the callback, a datagram that a firewall refuses would only be noticed when the time is up.
      socket.send(echoDatagram(sequence), (error) => error && reject(error))
    }
  })

async function udpEchoProbe({ host, port }: RelayEndpoint, findings: Findings, signal: AbortSignal) {
  const echoPort = port === CORE_PORT ? CORE_ECHO_PORT : port
  findings.probe_port = echoPort
  const relay = await resolveHost(host, findings, signal)
  const socket = createSocket(isIPv6(relay) ? 'udp6' : 'udp4')
  const roundTrips: number[] = []
  try {
    // A connected socket receives datagrams only from the relay.
    socket.connect(echoPort, relay)
    await once(socket, 'connect', { signal })
    const { address, port: localPort } = socket.address()
    Object.assign(findings, { source_address: address, source_port: localPort })
    await untilAborted(signal, exchangeEchoes(socket, roundTrips))
  } catch (error) {
    if (roundTrips.length === 0) throw error
  } finally {
    socket.close()
  }
  const received = roundTrips.length
  Object.assign(findings, {
    status: 'responded',
    udp_sent: ECHOES,
    udp_received: received,
    udp_loss_pct: tenths(((ECHOES - received) / ECHOES) * 100),
    udp_rtt_ms: tenths(roundTrips.reduce((sum, time) => sum + time, 0) / received),
  })
}

async function probe(endpoint: RelayEndpoint, signal: AbortSignal): Promise<RelayEndpointProbe> {
  const startedAt = performance.now()
  const start = {
    ...endpoint,
    captured_at: new Date().toISOString(),
    scope: 'direct_socket_probe_not_core_handshake',
  } as const
  if (signal.aborted) return { ...start, status: 'cancelled', elapsed_ms: 0 }

  const isUdp = endpoint.transport === 'udp'
  const deadline = AbortSignal.timeout(isUdp ? ECHO_LIMIT_MS : CONNECT_LIMIT_MS)
  const findings: Findings = {}
  try {
    await (isUdp ? udpEchoProbe : tcpConnectProbe)(endpoint, findings, AbortSignal.any([signal, deadline]))
  } catch (error) {
    const code = errorCodeOf(error)
    const ownCode = typeof code === 'string' ? code : 'QUERY_FAILED'
    findings.error_code = signal.aborted ? 'CANCELLED' : deadline.aborted ? 'TIMEOUT' : ownCode
    findings.status = isUdp && findings.error_code === 'TIMEOUT' ? 'timeout' : 'failed'
    findings.stage = !findings.dns ? 'dns' : isUdp ? 'udp_echo' : 'tcp_connect'
  }
  const elapsed = Math.round(performance.now() - startedAt)
  return { ...start, status: 'failed', ...findings, elapsed_ms: elapsed }
}

/** Tests whether the relays of a room's network can be reached without the net core. Never rejects. */
export const probeRelayEndpoints = (
  endpoints: RelayEndpoint[],
  signal: AbortSignal,
): Promise<RelayEndpointProbe[]> =>
  Promise.all(endpoints.slice(0, MOST_ENDPOINTS).map((endpoint) => probe(endpoint, signal)))
