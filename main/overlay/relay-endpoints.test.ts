import { expect, test } from 'vitest'
import { parseRelayEndpoints } from './relay-endpoints'

test('takes the first four different relays that can be probed', () => {
  const endpoints = parseRelayEndpoints([
    'quic://r0.example:443',
    'tcp://no-port.example',
    'tcp://under_score.example:1',
    'nonsense',
    'ws://no-port.example\\path',
    'wss://r1.example:443/path',
    'tcp://r1.example:11010',
    'tcp://r1.example:11010',
    'udp://[2001:db8::1]:11010',
    'tcp://r2.example:70000',
    'ws://r1.example:8080',
    'udp://r3.example:1',
  ])
  expect(endpoints.map(({ transport, host, port }) => `${transport} ${host} ${port}`)).toEqual([
    'wss r1.example 443',
    'tcp r1.example 11010',
    'udp 2001:db8::1 11010',
    'ws r1.example 8080',
  ])
})
