import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { diagnosticsVisible } from '../../core/diagnostics-mode'
import TitleBar from './TitleBar.vue'

vi.mock('vue-router', () => ({ useRoute: () => ({ name: 'lobby' }) }))
vi.mock('./ReturnToRoom.vue', () => ({ __esModule: true, default: { render: () => null } }))

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['Macintosh; Intel Mac OS X', [[50], [56]], 0],
  ['Windows NT 10.0', [], 3],
])(
  'on %s the system hears of the heights %j, and %i window buttons are drawn',
  async (agent, sent, buttons) => {
    const setTitleBarHeight = vi.fn()
    const info = () => Promise.reject(new Error())
    vi.stubGlobal('vostrala', { app: { info }, window: { setTitleBarHeight } })
    vi.stubGlobal('navigator', { userAgent: `Mozilla/5.0 (${agent})` })
    let resize = (_height: number) => {}
    vi.stubGlobal(
      'ResizeObserver',
      class {
        constructor(tell: (entries: object[]) => void) {
          resize = (height) => tell([{ contentRect: { width: 900, height } }])
        }
        observe() {}
        disconnect() {}
      },
    )
    const bar = mount(TitleBar, { global: { stubs: { UpdateButton: true } } })
    for (const height of [50.2, 49.9, 56]) {
      resize(height)
      await flushPromises()
    }
    expect(setTitleBarHeight.mock.calls).toEqual(sent)
    expect(bar.findAll('.window-button')).toHaveLength(buttons)

    const heard = vi.fn()
    bar.element.addEventListener('dblclick', heard)
    await bar.get('.brand').trigger('dblclick')
    expect(diagnosticsVisible.value).toBe(true)
    expect(heard).not.toHaveBeenCalled()
    diagnosticsVisible.value = false
  },
)
