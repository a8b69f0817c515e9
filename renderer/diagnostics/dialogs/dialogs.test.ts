import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  initialOverlayState,
  networkTestStageKeys,
  type NetworkTestReport,
  type NetworkTestStage,
} from '../../../bridge'
import DiagnosticUploadDialog from './DiagnosticUploadDialog.vue'
import NetworkTestActions from './NetworkTestActions.vue'
import NetworkTestDialog from './NetworkTestDialog.vue'
import { stageAdvice } from './stage-advice'

const report = (
  state: NetworkTestReport['state'],
  stages: Partial<NetworkTestStage>[] = [],
): NetworkTestReport => ({
  id: 'test',
  started_at: '2026-01-01T00:00:00Z',
  state,
  outcome: 'incomplete',
  stages: networkTestStageKeys.map((key, index) => ({ key, status: 'pending', ...stages[index] })),
  upload: { status: 'pending' },
})
const deepReport = (state: string) => ({
  id: 'run',
  state,
  shared_test_id: 'made-up',
  checks: [],
  peer_ip: null,
})

const app = {
  currentNetworkTest: vi.fn(),
  startNetworkTest: vi.fn(),
  readNetworkTest: vi.fn(),
  cancelNetworkTest: vi.fn(),
  uploadNetworkTest: vi.fn(),
  startDeepDiagnostics: vi.fn(),
  readDeepDiagnostics: vi.fn(),
  cancelDeepDiagnostics: vi.fn(),
  uploadDiagnostics: vi.fn(),
}

beforeEach(() => {
  vi.useFakeTimers()
  for (const call of Object.values(app)) call.mockReset().mockResolvedValue(undefined)
  app.currentNetworkTest.mockResolvedValue(null)
  vi.stubGlobal('vostrala', { app, overlay: { state: async () => initialOverlayState } })
  return () => void vi.useRealTimers()
})
enableAutoUnmount(afterEach)

const shown = () => document.querySelector('dialog')!.textContent!
async function press(text: string) {
  const buttons = [...document.querySelectorAll<HTMLElement>('dialog button')]
  buttons.find((button) => button.textContent!.trim() === text)!.click()
  await flushPromises()
}

test('a network test that answers after its dialog has closed is cancelled', async () => {
  const dialog = mount(NetworkTestDialog)
  await flushPromises()
  let answer = (_report: NetworkTestReport) => {}
  app.startNetworkTest.mockReturnValue(new Promise((resolve) => (answer = resolve)))
  await press('开始测试')
  dialog.unmount()
  answer(report('running'))
  await vi.advanceTimersByTimeAsync(1000)
  expect(app.cancelNetworkTest).toHaveBeenCalledExactlyOnceWith('test')
  expect(app.readNetworkTest).not.toHaveBeenCalled()
})

test.each([
  ['running', 0],
  ['stopping', 1],
] as const)('a test that is %s lets its dialog close %i times', async (state, closed) => {
  app.currentNetworkTest.mockResolvedValue(report(state))
  const dialog = mount(NetworkTestDialog)
  await flushPromises()
  document.querySelector<HTMLElement>('[aria-label="关闭联网测试"]')!.click()
  expect(dialog.emitted('close') ?? []).toHaveLength(closed)
})

test('a result that sends itself again says so; after the last try it is for the user to send', async () => {
  const failed = (retries: boolean): NetworkTestReport => ({
    ...report('done'),
    upload: { status: 'failed', retries },
  })
  app.currentNetworkTest.mockResolvedValue(failed(true))
  app.readNetworkTest.mockResolvedValue(failed(false))
  mount(NetworkTestDialog)
  await flushPromises()
  expect(shown()).toContain('会自动重试')
  await vi.advanceTimersByTimeAsync(1000)
  expect(shown()).not.toContain('会自动重试')

  app.readNetworkTest.mockResolvedValue({
    ...report('done'),
    upload: { status: 'uploaded', report_id: 'late' },
  })
  await press('重新上传')
  expect([app.uploadNetworkTest.mock.calls, shown()]).toEqual([
    [['test']],
    expect.stringContaining('正在上传检测结果…'),
  ])
  await vi.advanceTimersByTimeAsync(1000)
  expect(shown()).toContain('late')
})

test('a double click on the start button doesn’t stop the test that it has begun', async () => {
  app.currentNetworkTest.mockResolvedValue(report('running'))
  mount(NetworkTestDialog)
  await flushPromises()
  const stop = document.querySelector('dialog footer button')!
  stop.dispatchEvent(new MouseEvent('click', { detail: 2 }))
  expect(app.cancelNetworkTest).not.toHaveBeenCalled()
  stop.dispatchEvent(new MouseEvent('click', { detail: 1 }))
  await flushPromises()
  expect(app.cancelNetworkTest).toHaveBeenCalledWith('test')
  expect(shown()).toContain('正在清理测试连接')
})

test('a test shows its durations, and one that can’t be read any more says why and is given up', async () => {
  const times = [999, 1500, 12_345].map((elapsed_ms) => ({ status: 'pass', elapsed_ms }) as const)
  app.currentNetworkTest.mockResolvedValue(report('running', times))
  app.readNetworkTest.mockRejectedValue(new Error('联网测试不存在或账号已切换'))
  mount(NetworkTestDialog)
  await flushPromises()
  for (const time of ['999 ms', '1.5 秒', '12.3 秒']) expect(shown()).toContain(time)
  await vi.advanceTimersByTimeAsync(500)
  expect(shown()).toContain('联网测试不存在或账号已切换')
  expect(shown()).toContain('等待开始测试')
  expect(app.cancelNetworkTest).toHaveBeenCalledWith('test')
})

test('a stage that went wrong says what helps, and one that was left out says nothing', () => {
  const said = (['fail', 'warn', 'unavailable'] as const).map((status) =>
    stageAdvice({ key: 'connection', status }),
  )
  expect(new Set(said).size).toBe(2)
  for (const key of networkTestStageKeys.slice(0, 5))
    expect(stageAdvice({ key, status: 'unavailable', code: 'constructor' })).toMatch(/。$/)
  expect(stageAdvice({ key: 'packets', status: 'skipped' })).toBe('')
})

test('a deep run fills in its number and ends with its dialog', async () => {
  app.startDeepDiagnostics.mockResolvedValue(deepReport('running'))
  const dialog = mount(DiagnosticUploadDialog)
  await flushPromises()
  await press('运行一键深度诊断')
  expect(app.startDeepDiagnostics).toHaveBeenCalledWith({ capture: false })
  const number = document.querySelector<HTMLInputElement>('dialog [maxlength="64"][spellcheck]')!
  expect(number.value).toBe('made-up')
  document.querySelector('dialog form')!.dispatchEvent(new Event('submit'))
  expect(app.uploadDiagnostics).not.toHaveBeenCalled()
  dialog.unmount()
  await vi.advanceTimersByTimeAsync(1000)
  expect(app.cancelDeepDiagnostics).toHaveBeenCalledExactlyOnceWith('run')
  expect(app.readDeepDiagnostics).not.toHaveBeenCalled()
})

test.each([
  ['win32', false],
  ['linux', true],
  [undefined, true],
])('on %s the repair is out of reach: %s', (platform, disabled) => {
  const [repair, start] = mount(NetworkTestActions, { props: { platform } }).findAll('button')
  expect([repair!.element.disabled, start!.element.disabled]).toEqual([disabled, false])
})
