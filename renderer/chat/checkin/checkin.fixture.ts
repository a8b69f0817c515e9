/*
 * Builds valid check-in records for the tests and passes on the helpers they share. Each builder
 * returns a complete record with usual values, and a test overrides only the fields it is about.
 * Times are given relative to the same fixed moment, so the status, the campaigns and the faked
 * clock agree.
 */
import type {
  CampaignReward,
  CheckinCampaign,
  CheckinCampaignEntry,
  CheckinStatus,
} from '@vostrala/api/records/clubs'
import { at, DAY, pass } from '../../core/api/served-page.fixture'
import { control } from '../../login/as-user.fixture'

export { at, DAY, held, NOW, pass, refusal, useServedPage } from '../../core/api/served-page.fixture'
export { control, recorded, text } from '../../login/as-user.fixture'

/**
 * Clicks the control with this name and then lets pending work finish, so that a test can check
 * the result on the next line.
 */
export async function press(name: string) {
  control(name).click()
  await pass()
}

/** The check-in status at noon on 30 January in China. The user hasn't checked in on this day yet. */
export const status = (fields: Partial<CheckinStatus> = {}): CheckinStatus => ({
  enabled: true,
  can_checkin: true,
  checked_today: false,
  month: '2026-01',
  today: '2026-01-30',
  days: ['2026-01-29'],
  monthly_count: 1,
  current_streak: 1,
  monthly_rewards: [],
  pending_voucher_rewards: 0,
  rewards: [],
  server_time: at(0),
  ...fields,
})

/**
 * The id is 5 for every reward, the one that the content reward tests ask for. Tests that need two
 * different rewards must override it.
 */
export const reward = (kind: CampaignReward['kind'], state: CampaignReward['state']): CampaignReward => ({
  id: 5,
  kind,
  state,
  reward_name: '披风',
  blocked_reason: '',
  fulfillment_note: '',
})

/** A running campaign that needs three days. The user has checked in on two of them. */
export const entry = (
  campaign: Partial<CheckinCampaign> = {},
  standing: Partial<CheckinCampaignEntry> = {},
): CheckinCampaignEntry => ({
  campaign: {
    id: 1,
    title: '三连',
    description: '',
    reward_name: '披风',
    reward_kind: 'content',
    reward_quantity: 1,
    audience: 'all',
    streak_mode: 'any',
    target_days: 3,
    status: 'published',
    starts_at: at(-DAY),
    enroll_ends_at: at(5 * DAY),
    ends_at: at(9 * DAY),
    claim_ends_at: at(12 * DAY),
    stock: 0,
    allocated: 4,
    validity_days: null,
    ...campaign,
  },
  progress: { current: 2, complete: false, failed: false },
  reward: null,
  participant: true,
  eligible: true,
  reason: '',
  ...standing,
})
