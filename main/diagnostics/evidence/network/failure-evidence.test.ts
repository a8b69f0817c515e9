/*
 * Checks how ports are picked from the helper's lifecycle records: order, duplicates, range and
 * both caps.
 */
import { expect, test } from 'vitest'
import { networkEvidencePorts } from './failure-evidence'

// A base of 65,533 is dropped whole, because its fourth port would be 65,536.
test.each([
  [
    'the newest first, each once',
    [{ rpc_port: 9 }, { rpc_port: 7, listener_base: 5 }, { rpc_port: 6 }],
    [6, 7, 5, 8, 9],
  ],
  ['only real ones', [{ rpc_port: 0, listener_base: 65_533 }, null, { rpc_port: '7' }], []],
  ['the last 64 starts', [{ rpc_port: 9 }, ...Array.from({ length: 64 }, () => ({ rpc_port: 1 }))], [1]],
  ['no record', undefined, []],
])('ports: %s', (_case, core_lifecycle, ports) => {
  expect(networkEvidencePorts({ host: { core_lifecycle } })).toEqual(ports)
})

test('more ports than the program takes', () => {
  // Ten starts of four ports give 40 distinct ports, of which 24 remain.
  const starts = Array.from({ length: 10 }, (_, index) => ({ listener_base: 1000 + 10 * index }))
  expect(networkEvidencePorts({ host: { core_lifecycle: starts } })).toHaveLength(24)
})
