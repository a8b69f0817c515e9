/*
 * Probes a real relay on the loopback interface, whose `trouble` settings drop or delay echoes.
 * The cases cover success, partial loss, each failing stage and cancellation. A new relay is
 * started for each test, so trouble set in one doesn't reach the next.
 */
import { Socket } from 'node:dgram'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startRelay, type Relay } from '../../../../dev/platform/relay'
import type { RelayEndpoint } from '../../../overlay/relay-endpoints'
import { probeRelayEndpoints } from './relay-probes'

let relay: Relay
beforeEach(async () => {
  relay = await startRelay()
})
afterEach(() => relay.stop())

const never = new AbortController().signal
const endpoint = (transport: RelayEndpoint['transport'], changes: Partial<RelayEndpoint> = {}) => ({
  transport,
  host: '127.0.0.1',
  port: Number(relay.address.split(':')[1]),
  ...changes,
})

test('a relay that is there connects and echoes, in the order of the list', async () => {
  // The numeric host skips the lookup, while `localhost` goes through it, so both `dns` values
  // appear.
  const probes = await probeRelayEndpoints([endpoint('udp'), endpoint('wss', { host: 'localhost' })], never)
  expect(probes).toMatchObject([
    {
      transport: 'udp',
      status: 'responded',
      dns: 'not_required',
      udp_sent: 3,
      udp_received: 3,
      udp_loss_pct: 0,
    },
    { transport: 'wss', status: 'connected', dns: 'resolved', source_port: expect.any(Number) },
  ])
})

test('one echo out of three still counts, late ones show in the time', async () => {
  // Two of three echoes are lost, a loss of 66.7 percent. The probe waits for them until its
  // deadline, then still reports `responded` because one round trip was recorded.
  Object.assign(relay.trouble, { drop: 2, delayMs: 50 })
  const [probe] = await probeRelayEndpoints([endpoint('udp')], never)
  expect(probe).toMatchObject({ status: 'responded', udp_received: 1, udp_loss_pct: 66.7 })
  expect(probe!.udp_rtt_ms).toBeGreaterThanOrEqual(49)
})

test('what fails says where and why', async () => {
  relay.trouble.drop = Infinity
  const nobody = { port: 1 }
  const probes = await probeRelayEndpoints(
    [
      endpoint('udp'),
      endpoint('tcp', nobody),
      endpoint('ws', { host: 'no-such-host.invalid' }),
      endpoint('udp', { port: 11_010 }),
      endpoint('tcp'),
    ],
    never,
  )
  expect(probes).toMatchObject([
    { status: 'timeout', error_code: 'TIMEOUT', stage: 'udp_echo' },
    { status: 'failed', error_code: 'ECONNREFUSED', stage: 'tcp_connect' },
    { status: 'failed', stage: 'dns' },
    // The net core's own port doesn't answer echoes, so the port after it is probed.
    { probe_port: 11_011, stage: 'udp_echo' },
  ])
  // Five endpoints went in; the list is cut to four before any probe starts, so the last is
  // absent.
  expect(probes).toHaveLength(4)
})

test('a firewall that lets no datagram out is not a relay that is silent', async () => {
  // Reports the refusal only through the send callback, as no `error` event is emitted here. A
  // probe that ignored the callback would end as `timeout` instead.
  function refuse(_datagram: unknown, tell?: unknown) {
    if (typeof tell === 'function') tell(Object.assign(new Error('send EACCES'), { code: 'EACCES' }))
  }
  // The probe creates its own socket, so the method is replaced on the prototype and restored
  // afterwards.
  const sending = vi.spyOn(Socket.prototype, 'send').mockImplementation(refuse)
  onTestFinished(() => sending.mockRestore())
  expect(await probeRelayEndpoints([endpoint('udp')], never)).toMatchObject([
    { status: 'failed', error_code: 'EACCES', stage: 'udp_echo' },
  ])
})

test('an abort ends probes that run and those that have not begun', async () => {
  relay.trouble.drop = Infinity
  const report = new AbortController()
  const running = probeRelayEndpoints([endpoint('udp')], report.signal)
  // The probe has already passed its initial abort check, so it ends as `failed` with `CANCELLED`.
  // The next call finds the signal aborted and returns `cancelled` without opening a socket.
  report.abort()
  expect(await running).toMatchObject([{ status: 'failed', error_code: 'CANCELLED' }])
  expect(await probeRelayEndpoints([endpoint('tcp')], report.signal)).toMatchObject([
    { status: 'cancelled', elapsed_ms: 0 },
  ])
})
