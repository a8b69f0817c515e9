import type { MatchResultEntry } from '@vostrala/api/records/events'
import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { pass, useServedPage } from '../../../core/api/served-page.fixture'
import { NoAnswerError } from '../../../core/request'
import { matchOf } from '../event.fixture'
import { useResultReport, type ResultReportProps } from './result-report'

const page = useServedPage([])

async function open(part: Partial<ResultReportProps> = {}) {
  const props = reactive({
    matches: [matchOf(1), matchOf(2)],
    teamId: 1,
    eligible: true,
    active: true,
    load: vi.fn(async () => ({ items: [] as MatchResultEntry[] })),
    submit: vi.fn(async () => {}),
    ...part,
  })
  let report!: ReturnType<typeof useResultReport>
  await page.show({ setup: () => ((report = useResultReport(props)), () => null) })
  return { props, ...report }
}

const reported = (status: string) => async () => ({
  items: [{ match_id: 1, status }] as MatchResultEntry[],
})

test.each<[string, Partial<ResultReportProps>, number[]]>([
  ['a match of the own team', {}, [1]],
  ['nobody without a team', { teamId: null }, []],
  ['nobody who is not confirmed', { eligible: false }, []],
  ['none before the event', { active: false }, []],
  ['an undecided opponent', { matches: [matchOf(1, { away_team_id: null })] }, []],
  ['a match of others', { matches: [matchOf(1, { home_team_id: 3 })] }, []],
  ['a finished match', { matches: [matchOf(1, { status: 'finished' })] }, []],
  ['a report under review', { load: reported('pending') }, []],
  ['a report sent back', { load: reported('rejected') }, [1]],
])('%s', async (_case, part, ids) => {
  const { submittable } = await open({ matches: [matchOf(1)], ...part })
  expect(submittable.value.map(({ id }) => id)).toEqual(ids)
})

test.each([
  ['', 0, null],
  [2 ** 31, 0, null],
  [1.5, 0, null],
  [0, 0, { winner_team_id: null }],
  [1, 1, { winner_team_id: 2 }],
  [2, 1, { winner_team_id: null }],
])('%j : %j is sent as %o', async (home, away, sent) => {
  const { props, selection, draft, submit, error } = await open()
  selection.value = '1'
  await pass()
  Object.assign(draft, { home, away, advancing: home === 0 ? '' : '2' })
  await submit()
  expect(error.value).toBe(sent ? '' : '请填写有效的非负整数比分')
  if (sent) expect(props.submit).toHaveBeenCalledExactlyOnceWith(1, expect.objectContaining(sent))
  else expect(props.submit).not.toHaveBeenCalled()
})

test('a report whose answer got lost is told by the list, and one that is in by no list that fails', async () => {
  const { props, selection, submit, error, success, submittable } = await open()
  selection.value = '1'
  await pass()
  vi.mocked(props.submit).mockImplementationOnce(async () => {
    props.load = vi.fn(reported('pending')).mockRejectedValueOnce(new Error('忙'))
    throw new NoAnswerError()
  })
  void submit()
  await pass(3000)
  expect([success.value.slice(0, 5), error.value]).toEqual(['结果已提交', ''])
  expect(submittable.value.map(({ id }) => id)).toEqual([2])

  selection.value = '2'
  await pass()
  props.load = vi.fn(() => Promise.reject(new Error('忙')))
  await submit()
  expect([success.value.slice(0, 5), error.value]).toEqual(['结果已提交', ''])
})

test('a report that is refused because an earlier try has arrived after all is in', async () => {
  const { props, selection, submit, error, success } = await open()
  selection.value = '1'
  await pass()
  props.submit = () => Promise.reject(new Error('这场比赛已有待审核的结果'))
  await submit()
  expect(error.value).toBe('这场比赛已有待审核的结果')
  props.load = reported('pending')
  await submit()
  expect([success.value.slice(0, 5), error.value]).toEqual(['结果已提交', ''])
})

test('who is writing a report hears why its form goes when the match is decided meanwhile', async () => {
  const { props, selection, selected, error } = await open()
  selection.value = '1'
  await pass()
  props.matches = [matchOf(1, { status: 'finished' })]
  await pass()
  expect([selected.value, error.value]).toEqual([undefined, '这场比赛已有正式结果，无需再提交。'])
})

test('a screenshot and a note belong to the match for which they were made', async () => {
  const { selection, draft, reading, error, pickEvidence } = await open()
  const choose = (bytes: number) =>
    pickEvidence({
      target: { value: 'x', files: [new File([new Uint8Array(bytes)], 'a.png', { type: 'image/png' })] },
    } as unknown as Event)
  selection.value = '1'
  await pass()
  await choose(2 * 1024 * 1024 + 1)
  expect(error.value).toBe('请选择不超过 2 MB 的 PNG/JPEG 图片')
  expect(document.querySelector('dialog')).toBeNull()

  void choose(10)
  await pass()
  expect(document.querySelector('dialog')).not.toBeNull()
  draft.note = '加时两轮'
  selection.value = '2'
  await pass()
  expect([document.querySelector('dialog'), reading.value]).toEqual([null, false])
  expect([draft.evidence, draft.note]).toEqual(['', ''])
  selection.value = '1'
  await pass()
  expect(draft.note).toBe('加时两轮')
})
