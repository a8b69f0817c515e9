import type { LadderRung } from '@vostrala/api/records/net'
import { expect, test } from 'vitest'
import type { TransportProto } from '../../../bridge'
import { quoteCommandLine, splitCoreArgs } from '../backends/command-line'
import { roomTarget } from '../scripted-network.fixture'
import { sameOverlayTarget, stableJson } from '../target'
import { filterLadderByProto } from './ladder'

const direct: LadderRung = { name: 'direct', peers: [] }
const relay: LadderRung = {
  name: 'relay',
  relay: 'force',
  peers: ['udp://a:1', 'tcp://a:1'],
  timeout_ms: 20_000,
}
const quic: LadderRung = {
  name: 'quic',
  relay: 'force',
  peers: ['QUIC://b:1', 'udp://a:1'],
  timeout_ms: 30_000,
}

test.each<[TransportProto, boolean, LadderRung[]]>([
  ['auto', false, [direct, relay, quic]],
  [
    'udp',
    false,
    [
      { ...direct, name: 'direct@udp' },
      { ...relay, name: 'relay@udp', peers: ['udp://a:1'], proto: 'udp' },
      { ...quic, name: 'quic@udp', proto: 'udp' },
    ],
  ],
  [
    'tcp',
    false,
    [
      { ...direct, name: 'direct@tcp' },
      { ...relay, name: 'relay@tcp', peers: ['tcp://a:1'], proto: 'tcp' },
    ],
  ],
  [
    'both',
    true,
    [
      { ...direct, name: 'direct@tcp+udp' },
      {
        name: 'enhanced-relay@tcp+udp',
        relay: 'force',
        peers: ['udp://a:1', 'tcp://a:1', 'QUIC://b:1'],
        timeout_ms: 30_000,
      },
    ],
  ],
])('the ladder for %s', (proto, forcedRelay, expected) => {
  expect(filterLadderByProto([direct, relay, quic], proto, forcedRelay)).toEqual(expected)
})

test.each([
  ['defaults written out', {}, { transportProto: 'auto', customArgs: '  ', latencyFirst: false }, true],
  ['another lease of the same network', { config: {}, expires_at: '2031' }, { isHost: true }, true],
  ['a new epoch', { epoch: 2 }, {}, false],
  ['other arguments', {}, { customArgs: '--mtu 1200' }, false],
] as const)('a target with %s', (_case, lease, choices, same) => {
  expect(sameOverlayTarget(roomTarget(), roomTarget(lease, choices))).toBe(same)
})

test('equal configurations give equal texts', () => {
  expect(stableJson({ b: 1, a: { d: 2, c: [3, { f: 1, e: 2 }] } })).toBe(
    '{"a":{"c":[3,{"e":2,"f":1}],"d":2},"b":1}',
  )
})

test.each([
  ['--mtu 1200', ['--mtu', '1200']],
  [String.raw`--name "my \"own\" room" '' a'b c'd`, ['--name', 'my "own" room', '', 'ab cd']],
  ['  "unclosed one', ['unclosed one']],
  [String.raw`C:\dir\ 'it\'`, ['C:\\dir\\', 'it\\']],
])('typed arguments %s', (text, words) => {
  expect(splitCoreArgs(text)).toEqual(words)
})

test.each([
  [
    'win32',
    ['C:\\core.exe', 'a b', '50%', 'say "hi"', ''],
    String.raw`C:\core.exe "a b" "50%" "say \"hi\"" ""`,
  ],
  ['darwin', ['/opt/core', 'a b', '50%', "it's", ''], String.raw`/opt/core 'a b' 50% 'it'\''s' ''`],
] as const)('a command line to copy on %s', (platform, argv, line) => {
  expect(quoteCommandLine([...argv], platform)).toBe(line)
})
