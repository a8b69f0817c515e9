import { afterEach, expect, test, vi } from 'vitest'
import { createOverlays } from './create'
import { roomTarget, willingHost } from './scripted-network.fixture'

afterEach(() => void vi.useRealTimers())

test('a network test runs beside the room on the mock backend, names its attempt and ends at quit', async () => {
  vi.useFakeTimers()
  const unused = () => Promise.reject(new Error('no helper here'))
  const { roomOverlay, networkTestOverlay, attemptId, shutdown } = createOverlays({
    host: {
      ...willingHost(),
      startCore: unused,
      stopCore: unused,
      updateConnectors: unused,
      sampleCore: unused,
      repairService: unused,
      available: () => false,
      helperBuild: () => '',
    },
    resourceDir: () => '',
    platform: 'linux',
    canRestoreComponents: false,
    withMock: true,
  })
  // The mock backend never reaches a peer. If `peers` weren't empty, the network would never be online.
  const transport = { ladder: [{ name: 'local', peers: [] }] }
  const lease = { provider: 'mock', config: { token: 't' }, transport }
  networkTestOverlay.want(roomTarget(lease, { roomId: 'network-test:1' }))
  await vi.advanceTimersByTimeAsync(2_000)
  expect([roomOverlay.current().phase, networkTestOverlay.current().phase]).toEqual(['off', 'online'])
  expect(attemptId()).toMatch(/^[\da-f-]{36}$/)

  await shutdown(2_000)
  expect([attemptId(), vi.getTimerCount()]).toEqual([null, 0])
})
