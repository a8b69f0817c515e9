import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import type { UpdateState } from '../../../bridge'
import { finding, updaterState } from '../../core/updates/state'
// Compiled here, so that it doesn't use up the time limit of the first test.
import './UpdateDialog.vue'
import { progressText, releaseTitle } from './update-texts'
import UpdateNotice from './UpdateNotice.vue'

const activeRoom = ref<object | null>(null)
vi.mock('../../seat/active-room', () => ({ useActiveRoom: () => ({ activeRoom }) }))

const MB = 1_048_576
const latest = { version: '2.3.0', title: '', notes: ' ', artifacts: [] as never[] }

function find(release: object) {
  finding.value = {
    release: { update_available: true, mandatory: false, deprecated: false, message: '', latest, ...release },
    machine: { platform: 'windows', arch: 'x64', variant: 'offline' },
    skippedVersion: null,
    useInternalFeed: false,
  }
}

async function show() {
  const notice = mount(UpdateNotice, { props: { open: true }, global: { stubs: { teleport: true } } })
  await vi.dynamicImportSettled()
  await flushPromises()
  return notice
}

enableAutoUnmount(afterEach)
beforeEach(() => {
  activeRoom.value = null
  updaterState.value = null
})

test('a version that must be replaced blocks, except in a room', async () => {
  activeRoom.value = {}
  find({ mandatory: true })
  const notice = await show()
  expect(notice.text()).toContain('需要更新客户端 v2.3.0')
  expect(notice.text()).toContain('修复了一些已知问题。')
  expect(notice.text()).toContain('稍后再说')
  expect(notice.find('[aria-label="关闭客户端更新"]').exists()).toBe(true)
  activeRoom.value = null
  await flushPromises()
  expect(notice.text()).toContain('退出')
  expect(notice.find('[aria-label="关闭客户端更新"]').exists()).toBe(false)
})

test('an update without a version is no offer', async () => {
  find({ latest: null })
  expect((await show()).find('dialog').exists()).toBe(false)
})

const installer = {
  platform: 'windows',
  arch: 'x64',
  kind: 'installer',
  auto_update: false,
  download_url: '',
}
test.each([
  [[{ ...installer, auto_update: true }], null, '下载并安装'],
  [[{ ...installer, size_bytes: 2 * MB }], null, '下载新版本（2.0 MB）'],
  [[{ ...installer, size_bytes: 0 }], null, '下载新版本'],
  [[], null, '前往官网下载'],
  [[], { status: 'checking' }, '正在检查更新…'],
  [[], { status: 'downloading', percent: 41.6 }, '下载中 42%'],
  [[], { status: 'downloaded' }, '重启并安装'],
])('with %j and %j the button says %s', async (artifacts, state, label) => {
  find({ latest: { ...latest, artifacts } })
  updaterState.value = state as UpdateState | null
  expect((await show()).get('.primary').text()).toBe(label)
})

test.each([
  ['the platform says', true, '自动更新失败：通道 "beta" 已关闭'],
  ['the system says', undefined, '自动更新失败：通道 已关闭'],
])('of a failure that %s the user reads what is for them', async (_whose, isRefusal, text) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  find({})
  updaterState.value = { status: 'error', error: '通道 "beta" 已关闭', isRefusal } as UpdateState
  expect((await show()).get('[role=alert]').text().replace(/ +/g, ' ')).toBe(text)
})

test.each([
  [{ transferred: 5 * MB, total: 10 * MB, bytesPerSecond: MB }, '5.0 MB / 10.0 MB · 1.0 MB/s'],
  [{ transferred: 0, total: 10 * MB, bytesPerSecond: 0 }, '0.0 MB / 10.0 MB'],
  [{ transferred: 0, total: 0, bytesPerSecond: 0 }, ''],
])('progress %j reads %s', (state, text) => {
  expect(progressText({ ...state, status: 'downloading' } as UpdateState)).toBe(text)
})

test.each([
  ['客户端 v2.3.0', ''],
  [' V2.3.0 ', ''],
  ['2.3.0 春节版', '2.3.0 春节版'],
])('the release title %s shows as %s', (title, shown) => {
  find({ latest: { ...latest, title } })
  expect(releaseTitle(finding.value!.release)).toBe(shown)
})
