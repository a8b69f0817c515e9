import { enableAutoUnmount, flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RepairProgressEvent, RepairResult } from '../../../bridge'
import HelperRepairDialog from './HelperRepairDialog.vue'
import HelperRepairPanel from './HelperRepairPanel.vue'

/** The main process's side of a repair: `report` sends a step, and `end` ends the run. */
let report: (event: RepairProgressEvent) => void
let end: { resolve: (result: RepairResult) => void; reject: (error: Error) => void }
const repairHelper = vi.fn(() => new Promise<RepairResult>((resolve, reject) => (end = { resolve, reject })))
const unsubscribe = vi.fn()

beforeEach(() => {
  vi.clearAllMocks()
  vi.stubGlobal('vostrala', {
    app: { info: async () => ({ platform: 'darwin' }) },
    overlay: {
      repairHelper,
      onRepairProgress: (listener: typeof report) => ((report = listener), unsubscribe),
    },
  })
})
enableAutoUnmount(afterEach)

const steps = (panel: VueWrapper) => panel.findAll('li').map((step) => step.text())
const buttons = (panel: VueWrapper) => panel.findAll('button').map((button) => button.text())
const press = (panel: VueWrapper, text: string) =>
  panel
    .findAll('button')
    .find((button) => button.text() === text)!
    .trigger('click')
const event = (stage: string, state: RepairProgressEvent['state'] = 'running', operationId = 'this-run') =>
  ({ operationId, stage, state }) as RepairProgressEvent

test.each<[string, RepairResult | Error, string, string, string, string[], string[]]>([
  [
    'succeeds',
    { ok: true, stage: 'handshake' },
    '组网服务已修复',
    'status',
    '管理员授权已完成',
    ['完成'],
    [],
  ],
  [
    'is declined at the administrator prompt',
    { ok: false, cancelled: true, stage: 'elevation', errorCode: 1223, message: '没有授权' },
    '已取消修复',
    'status',
    '管理员授权已取消',
    ['重新修复', '关闭'],
    ['重新修复'],
  ],
  [
    'needs an approval',
    { ok: false, stage: 'elevation', errorCode: 'REQUIRES_APPROVAL', message: '尚未允许' },
    '修复未完成',
    'alert',
    '管理员授权失败',
    ['打开系统设置', '重新修复', '关闭'],
    ['打开系统设置', '重新修复'],
  ],
  [
    'runs out of time',
    { ok: false, stage: 'spawn', timedOut: true, message: '超时' },
    '修复未完成',
    'alert',
    '管理员授权未确认',
    ['关闭'],
    [],
  ],
  [
    'breaks off',
    new Error('连接中断'),
    '修复未完成',
    'alert',
    '管理员授权未确认',
    ['重新修复', '关闭'],
    ['重新修复'],
  ],
])('a repair that %s', async (_case, outcome, title, role, step, actions, embeddedActions) => {
  const panel = mount(HelperRepairPanel, { props: { source: 'room' } })
  expect(repairHelper).toHaveBeenCalledExactlyOnceWith('room')
  report(event('elevation'))
  await flushPromises()
  expect(steps(panel)).toEqual(['管理员授权进行中'])
  expect(panel.get('[role=status]').text()).toContain('macOS 如提示授权')
  expect(buttons(panel)).toEqual(['修复中…'])

  if (outcome instanceof Error) end.reject(outcome)
  else end.resolve(outcome)
  await flushPromises()
  expect(panel.get('.title').text()).toBe(title)
  expect(panel.get(`[role=${role}]`).text()).toBe(outcome.message ?? '组网服务已恢复，可以继续使用联网功能。')
  expect(panel.find('[role=alert]').exists()).toBe(role === 'alert')
  expect(steps(panel)).toEqual([step])
  expect(buttons(panel)).toEqual(actions)
  await panel.setProps({ embedded: true })
  expect(buttons(panel)).toEqual(embeddedActions)
})

test('steps keep the order in which they began, and only those of the run that goes on count', async () => {
  const panel = mount(HelperRepairPanel)
  report(event('install_path'))
  report(event('lifecycle_lock'))
  report(event('verify_service'))
  report(event('lifecycle_lock', 'succeeded'))
  report(event('handshake', 'running', 'another-run'))
  end.resolve({ ok: false, stage: 'verify_service' })
  await flushPromises()
  report(event('create_service'))
  await flushPromises()
  expect(steps(panel)).toHaveLength(2)
  const first = [event('lifecycle_lock', 'succeeded'), event('verify_service', 'failed')]
  expect(panel.emitted('finished')).toEqual([[{ ok: false, stage: 'verify_service' }, first]])

  await press(panel, '重新修复')
  expect(steps(panel)).toEqual([])
  report(event('lifecycle_lock', 'running', 'next-run'))
  report(event('verify_service', 'failed'))
  await flushPromises()
  expect(steps(panel)).toEqual(['等待其他服务操作完成进行中'])
  expect(panel.emitted('busy')).toEqual([[true], [false], [true]])
  panel.unmount()
  expect(unsubscribe).toHaveBeenCalledOnce()
})

test('the dialog stays until the repair ends, then tells whether it helped', async () => {
  const dialog = mount(HelperRepairDialog, { props: { source: 'profile' } })
  const panel = dialog.getComponent(HelperRepairPanel)
  panel.vm.finish()
  expect(dialog.emitted()).toEqual({})
  expect(document.querySelector('[aria-label=关闭组网服务修复]')).toBeNull()

  end.resolve({ ok: true, stage: 'handshake' })
  await flushPromises()
  document.querySelector<HTMLElement>('[aria-label=关闭组网服务修复]')!.click()
  expect(Object.keys(dialog.emitted())).toEqual(['repaired', 'close'])
})
