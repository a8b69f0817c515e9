import type { EventMatch, MatchResultEntry, MatchResultRequest } from '@vostrala/api/records/events'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { findEffect, isOutcomeUnknown, lookForEffect } from '../../../core/api/outcome'
import { useLatest } from '../../../core/data'
import { readAsDataUrl } from '../../../core/data-url'
import { failureText, useImageCrop } from '../../../ui'

export interface ResultReportProps {
  /** The event's whole bracket. */
  matches: EventMatch[]
  /** The user's team. */
  teamId: number | null
  /** Whether the user's registration is confirmed. */
  eligible: boolean
  /** Whether the event has begun. */
  active: boolean
  load: () => Promise<{ items?: MatchResultEntry[] }>
  submit: (matchId: number, result: MatchResultRequest) => Promise<unknown>
}

const LARGEST_SCORE = 2_147_483_647
const LARGEST_PICTURE = 2 * 1024 * 1024
export const evidenceTypes = ['image/png', 'image/jpeg']

const emptyDraft = () => ({
  // An emptied number field yields an empty string.
  home: 0 as number | string,
  away: 0 as number | string,
  advancing: '',
  note: '',
  evidence: '',
})

const isScore = (score: number | string): score is number =>
  Number.isInteger(score) && Number(score) >= 0 && Number(score) <= LARGEST_SCORE

/** The form in which a player reports the result of a match, and the reports sent before. */
export function useResultReport(props: ResultReportProps) {
  /** Null until they have been loaded. */
  const reports = shallowRef<MatchResultEntry[] | null>(null)
  const loading = ref(false)
  const selection = ref('')
  const draft = reactive(emptyDraft())
  const sending = ref(false)
  const reading = ref(false)
  const error = ref('')
  const success = ref('')
  const { crop, cancel, cropping } = useImageCrop()

  const isUnderReview = (matchId: number) =>
    reports.value?.some(({ match_id, status }) => match_id === matchId && status === 'pending') ?? false
  const submittable = computed(() => {
    const { matches, teamId, eligible, active } = props
    if (!eligible || !active || !teamId) return []
    return matches.filter(
      ({ id, status, home_team_id: home, away_team_id: away }) =>
        home && away && [home, away].includes(teamId) && status !== 'finished' && !isUnderReview(id),
    )
  })
  const selected = computed(() => submittable.value.find(({ id }) => String(id) === selection.value))

  // Drops the answer to an earlier request, which may not contain a report that was sent after it.
  const latest = useLatest()
  async function load() {
    const run = latest.begin()
    loading.value = true
    error.value = ''
    try {
      const { items = [] } = await props.load()
      if (!run.aborted) reports.value = items
    } catch (failure) {
      if (!run.aborted) error.value = failureText(failure, '加载提交记录失败')
    } finally {
      if (!run.aborted) loading.value = false
    }
  }
  void load()

  /** Unsent entries for other matches. They are restored when the user selects those matches again. */
  const drafts = new Map<string, typeof draft>()
  watch(selection, (now, before) => {
    cancel()
    drafts.set(before, { ...draft })
    Object.assign(draft, drafts.get(now) ?? emptyDraft())
    success.value = ''
    // A failure with one match doesn't concern the next. A failure to load `reports` does, so its message stays.
    if (reports.value) error.value = ''
  })

  const isDecided = () =>
    props.matches.some(({ id, status }) => String(id) === selection.value && status === 'finished')
  // The form disappears once the match has an official result. This message tells a user who is filling it in why.
  watch(isDecided, (decided) => {
    if (decided && !sending.value && !success.value) error.value = '这场比赛已有正式结果，无需再提交。'
  })

  async function pickEvidence({ target }: Event) {
    const input = target as HTMLInputElement
    const file = input.files?.[0]
    // Otherwise the input would fire no `change` event when the user chooses the same file again.
    input.value = ''
    error.value = ''
    const match = selected.value
    if (!file || !match) return
    if (!evidenceTypes.includes(file.type) || file.size > LARGEST_PICTURE) {
      error.value = '请选择不超过 2 MB 的 PNG/JPEG 图片'
      return
    }
    reading.value = true
    try {
      const cropped = await crop(file, { purpose: 'match-evidence' })
      const picture = cropped && (await readAsDataUrl(cropped))
      if (picture && selected.value?.id === match.id) draft.evidence = picture
    } catch (failure) {
      error.value = failureText(failure, '读取图片失败')
    } finally {
      reading.value = false
    }
  }

  /**
   * Sends the report. After a failure, the report may still be under review: either the answer was lost, or the server
   * refuses the report because it has accepted an earlier try that had timed out.
   */
  async function send(matchId: number, result: MatchResultRequest) {
    const hasArrived = () => load().then(() => isUnderReview(matchId))
    try {
      await props.submit(matchId, result)
    } catch (failure) {
      const find = isOutcomeUnknown(failure) ? findEffect : lookForEffect
      if (!(await find(hasArrived))) throw failure
    }
  }

  async function submit() {
    const match = selected.value
    if (!match || sending.value || reading.value || cropping.value) return
    const { home, away, advancing, evidence, note } = draft
    if (!isScore(home) || !isScore(away)) {
      error.value = '请填写有效的非负整数比分'
      return
    }
    sending.value = true
    error.value = success.value = ''
    try {
      const result = {
        home_score: home,
        away_score: away,
        winner_team_id: home === away && advancing ? Number(advancing) : null,
        evidence,
        note,
      }
      await send(match.id, result)
      success.value = '结果已提交，审核通过后才会更新正式比分和晋级。'
      Object.assign(draft, emptyDraft())
      await load()
      // Removes the message of a failed `load`, which would look as if the report hadn't been accepted.
      error.value = ''
    } catch (failure) {
      error.value = failureText(failure, '提交失败')
    } finally {
      sending.value = false
    }
  }

  return {
    reports,
    loading,
    submittable,
    selection,
    selected,
    draft,
    sending,
    reading,
    error,
    success,
    load,
    pickEvidence,
    submit,
  }
}
