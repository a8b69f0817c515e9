import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { initialOverlayState, type OverlayFinding, type OverlayState } from '../../bridge'
import { diagnosticsVisible } from '../core/diagnostics-mode'
import { useOverlay } from './overlay-client'

let push: ((state: OverlayState) => void) | undefined
const leave = vi.fn()
const scope = () => effectScope(true)
let first = scope()

beforeEach(() => {
  vi.stubGlobal('vostrala', {
    overlay: {
      state: async () => initialOverlayState,
      onStateChange: (listener: typeof push) => {
        push = listener
        return () => (push = undefined)
      },
      leave,
    },
  })
  leave.mockReset().mockResolvedValue(initialOverlayState)
  first = scope()
})
afterEach(() => {
  first.stop()
  diagnosticsVisible.value = false
})

test('users read what they can act on; those who search for a fault see all of it', () => {
  const { state } = first.run(useOverlay)!
  const finding = (code: string, fixable = false) => ({ code, fixable }) as OverlayFinding
  const raw: OverlayState = {
    ...initialOverlayState,
    phase: 'failed',
    error: 'tun: EPERM',
    diagnostics: [
      finding('needs_system_approval'),
      finding('backend_missing'),
      finding('helper_unavailable', true),
    ],
    commands: { core: 'core --secret', peers: '', nettest: '' },
  }
  push!(raw)
  expect(state.value).toMatchObject({ error: '连接失败，请重试；多次失败请联系客服', commands: null })
  expect(state.value.diagnostics.map(({ code }) => code)).toEqual([
    'needs_system_approval',
    'helper_unavailable',
  ])
  diagnosticsVisible.value = true
  expect(state.value).toEqual(raw)
})

test('the state is followed until the last one who asked for it is gone', () => {
  const second = scope()
  first.run(useOverlay)
  second.run(useOverlay)
  first.stop()
  expect(push).toBeDefined()
  second.stop()
  expect(push).toBe(undefined)
})

test('leaving one room keeps the network of another', async () => {
  const overlay = first.run(useOverlay)!
  push!({ ...initialOverlayState, phase: 'online', roomId: '7' })
  await overlay.leaveInBackground(5)
  expect(leave).not.toHaveBeenCalled()
  await overlay.leaveInBackground(7)
  expect(leave.mock.calls).toEqual([['7']])
  expect(overlay.state.value.phase).toBe('off')
})
