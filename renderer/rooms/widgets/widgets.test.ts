import { ApiError } from '@vostrala/api/error'
import type { PointsRange } from '@vostrala/api/records/rooms'
import { describe, expect, test, vi } from 'vitest'
import { api } from '../../core/api'
import { control, field, fill, press, settle, text } from '../../login/as-user.fixture'
import { linkQualityMetrics, markCreatedCloudRoom, takeCreatedCloudRoom } from '.'
import MemberVolumeControl from './MemberVolumeControl.vue'
import RoomPointsFields from './RoomPointsFields.vue'
import RoomPointsSettings from './RoomPointsSettings.vue'
import RoomTeamPicker from './RoomTeamPicker.vue'
import { find, pending, show, texts, useSignedInPage } from './shown.fixture'
import SignalBars from './SignalBars.vue'
import TagPicker from './TagPicker.vue'
import { placeVolumePanel } from './volume-panel-place'

useSignedInPage()

test('the created cloud room is taken once, and not by another room', () => {
  markCreatedCloudRoom(12)
  expect([13, 12, 12].map(takeCreatedCloudRoom)).toEqual([false, true, false])
})

test.each([
  [undefined, 'RTT 延迟 —|抖动 —|丢包率 —', '||'],
  [
    { rtt_ms: 42, jitter_ms: 0, loss_pct: 0.5, grade: 2, limited_by: ['loss'] },
    'RTT 延迟 42 ms|抖动 0 ms|丢包率 0.5%',
    '||warn',
  ],
  [{ rtt_ms: 9, grade: 4, limited_by: ['rtt'] }, 'RTT 延迟 9 ms|抖动 —|丢包率 —', '||'],
])('link quality of %j', (row, shown, tones) => {
  const metrics = linkQualityMetrics(row && { user_id: 2, ...row })
  expect(metrics.map((metric) => metric.text).join('|')).toBe(shown)
  expect(metrics.map((metric) => metric.tone).join('|')).toBe(tones)
})

test.each([
  [{ grade: 7 }, 4, '极佳', ''],
  [{ grade: -1 }, 0, '暂未测出', ''],
  [{ nodeGrade: 2 }, 0, '节点一般（房主探针未响应）', ''],
  [{ grade: 0, measuring: true, nodeGrade: 2, ms: 30, showValue: true }, 0, '测速中', '测速中'],
  [{ grade: 3, showValue: true }, 3, '良好', '—'],
  [{ grade: 1, ms: 0, showValue: true }, 1, '0 ms', '0 ms'],
  [{ grade: 2, ms: 80 }, 2, '一般', ''],
])('signal bars with %j', (props, lit, said, value) => {
  show(SignalBars, { label: '到房主', ...props })
  expect([texts('.lit').length, find('[role=img]')?.getAttribute('aria-label'), text()]).toEqual([
    lit,
    `到房主：${said}`,
    value,
  ])
})

test.each([
  [2, '阿橘属于红队'],
  [9, '阿橘属于队伍'],
  [0, undefined],
])('somebody else’s team %i is only named', (selected, label) => {
  show(RoomTeamPicker, { teams: [{ id: 2, name: '红队' }], selected, memberName: '阿橘' })
  expect(find('[aria-label]')?.getAttribute('aria-label')).toBe(label)
})

test('the team picker asks for a new team without an id, and has the focus again after the change', async () => {
  const props = show(RoomTeamPicker, {
    teams: [],
    memberName: '阿橘',
    editable: true,
    pending: false,
    onChange: vi.fn((): unknown => (props.pending = true)),
  })
  await press('阿橘的队伍')
  find('[role=option]:last-child')!.click()
  await settle()
  expect([props.onChange.mock.calls, control('阿橘的队伍').disabled]).toEqual([[[undefined]], true])
  props.pending = false
  await settle()
  expect(document.activeElement).toBe(control('阿橘的队伍'))
})

describe('points', () => {
  test('what is no number stays in its field while the form holds "invalid"', async () => {
    const props = show(RoomPointsFields, { modelValue: { min: '', max: '9' } })
    await fill('最低积分', 'abc')
    expect(props.modelValue).toEqual({ min: 'invalid', max: '9' })
    expect(field('最低积分').value).toBe('abc')
    expect(texts('[role=alert]')).toEqual(['积分需填写 0 到 2147483647 之间的整数'])
    expect(texts('[aria-invalid=true]')).toHaveLength(2)
  })

  async function saveFrom(min: string) {
    const saved = pending<PointsRange>()
    const save = vi.spyOn(api, 'setRoomPoints').mockReturnValue(saved.promise)
    const props = show(RoomPointsSettings, {
      room: { id: 5, min_points: null, max_points: 80 },
      editable: true,
      onUpdated: vi.fn(),
    })
    await press('入房积分 0–80 分，修改范围')
    await fill('最低积分', min)
    await press('保存范围')
    return { props, save, saved }
  }

  test('a saved range is raised and closes the editor', async () => {
    const { props, save, saved } = await saveFrom('10')
    expect(save.mock.calls).toEqual([[5, { min_points: 10, max_points: 80 }]])
    saved.resolve({ min_points: 10, max_points: 80 })
    await settle()
    expect(props.onUpdated).toHaveBeenCalledWith({ min_points: 10, max_points: 80 })
    expect(find('dialog')).toBeNull()
  })

  test('a save that ends in another room leaves that room’s editor alone', async () => {
    const { props, saved } = await saveFrom('10')
    props.room = { id: 6, min_points: null, max_points: 80 }
    await settle()
    await press('入房积分 0–80 分，修改范围')
    saved.resolve({ min_points: 10, max_points: 80 })
    await settle()
    expect(props.onUpdated).not.toHaveBeenCalled()
    expect(find('dialog')).not.toBeNull()
  })
})

describe('tags', () => {
  const items = ['生存', '红石', '建筑'].map((tag, id) => ({ id, tag }))

  test('withdrawn ones go once the list is there, and the limit blocks only new ones', async () => {
    vi.spyOn(api, 'getGameTags').mockResolvedValue({ items, maxPerRoom: 2 })
    const props = show(TagPicker, { game: 'blocks', modelValue: ['旧玩法', '红石'] })
    expect(props.modelValue).toHaveLength(2)
    await settle()
    await press('生存')
    expect(props.modelValue).toEqual(['红石', '生存'])
    expect(texts(':disabled')).toEqual(['建筑'])
    expect(text()).toContain('已选 2 / 2')
  })

  test('a list that failed to load withdraws nothing', async () => {
    vi.spyOn(api, 'getGameTags').mockRejectedValue(new ApiError(400))
    const props = show(TagPicker, { game: 'blocks', modelValue: ['红石'] })
    await settle()
    expect(props.modelValue).toEqual(['红石'])
  })
})

describe('a member’s volume', () => {
  test.each([
    [
      'above, where it fits',
      { top: 400, bottom: 426, right: 600 },
      700,
      { top: 292, left: 352, maxHeight: 384 },
    ],
    ['below, near the top', { top: 40, bottom: 66, right: 100 }, 700, { top: 74, left: 8, maxHeight: 618 }],
    [
      'cut to the larger space',
      { top: 90, bottom: 116, right: 900 },
      150,
      { top: 8, left: 544, maxHeight: 74 },
    ],
  ])('the panel stands %s', (_case, button, height, place) => {
    expect(placeVolumePanel(button, 100, { width: 800, height })).toEqual({ width: 248, ...place })
  })

  test('is set, restored, and put away by Escape, Tab or a press outside', async () => {
    vi.spyOn(HTMLElement.prototype, 'getClientRects').mockReturnValue([
      new DOMRect(),
    ] as unknown as DOMRectList)
    const props = show(MemberVolumeControl, { memberName: '阿橘', modelValue: 100 })
    await press('阿橘的麦克风音量')
    const slider = find<HTMLInputElement>('[type=range]')!
    expect(document.activeElement).toBe(slider)
    slider.value = '160'
    slider.dispatchEvent(new Event('input'))
    await settle()
    expect(props.modelValue).toBe(160)
    await press('恢复默认')
    expect([props.modelValue, control('恢复默认').disabled]).toEqual([100, true])

    for (const key of ['Escape', 'Tab']) {
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
      await settle()
      expect(find('[role=dialog]')).toBeNull()
      expect(document.activeElement).toBe(control('阿橘的麦克风音量'))
      await press('阿橘的麦克风音量')
    }

    document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }))
    await settle()
    expect(find('[role=dialog]')).toBeNull()
  })
})
