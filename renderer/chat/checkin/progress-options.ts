/*
 * Decides which rewards the card offers, in what order, and when that may change. Campaign entries
 * are filtered and sorted by the given time, then turned into options of one common shape, with
 * the monthly milestone added last. The functions keep no state and don't read the clock, so the
 * caller must pass the same `now` to those whose results it combines. Limits are strict: at the
 * very moment a campaign or claim ends, it is already over.
 */
import type { CampaignReward, CheckinCampaignEntry, CheckinStatus } from '@vostrala/api/records/clubs'
import { campaignCountingText } from '../../core/campaign-texts'
import { nextDayStart } from './calendar'
import { rewardStateText } from './reward-texts'

/** A reward that the user can get by checking in, with the progress so far. */
export interface CheckinProgressOption {
  /**
   * Stays the same across reloads, so that a choice can be stored by it: `campaign:` with the id,
   * or `monthly`.
   */
  key: string
  kind: 'campaign' | 'monthly'
  title: string
  optionLabel: string
  rule: string
  current: number
  target: number
  deadline?: string | null
  state: string
  reward?: CampaignReward | null
}

const keyOf = ({ campaign }: CheckinCampaignEntry) => `campaign:${campaign.id}`
const awaitsClaim = ({ reward }: CheckinCampaignEntry) =>
  reward?.kind === 'content' && reward.state === 'pending'
/**
 * Without a date this is NaN, and every comparison with it is false. Such a prize is neither
 * listed nor kept while it waits for the claim.
 */
const claimEnd = ({ campaign }: CheckinCampaignEntry) => Date.parse(campaign.claim_ends_at ?? '')
const end = ({ campaign }: CheckinCampaignEntry) => Date.parse(campaign.ends_at)
const missingDays = ({ campaign, progress }: CheckinCampaignEntry) => campaign.target_days - progress.current

/** Whether the campaign is running and the user has neither won nor lost it. */
export const isUndecided = (entry: CheckinCampaignEntry, now: number) =>
  entry.campaign.status === 'published' &&
  Date.parse(entry.campaign.starts_at) <= now &&
  now < end(entry) &&
  !entry.reward &&
  !entry.progress.failed

/**
 * Someone who already takes part isn't bound by the end of enrolment; others must be eligible and
 * in time. A stock of 0 means no limit, while a stock of 4 with 4 allocated rules the campaign
 * out.
 */
function canStillWin(entry: CheckinCampaignEntry, now: number): boolean {
  const { enroll_ends_at, stock, allocated } = entry.campaign
  const takesPart = entry.participant || (entry.eligible && now < Date.parse(enroll_ends_at))
  return isUndecided(entry, now) && takesPart && (!stock || allocated < stock)
}

function stateOf({ reward, progress }: CheckinCampaignEntry): string {
  if (!reward) return progress.complete ? '已达标' : ''
  return reward.state === 'pending' || reward.state === 'expired' ? rewardStateText(reward) : '奖励已发放'
}

/**
 * A reward or completed progress shows the full target even if the counted days lag behind: 2 of 3
 * becomes 3 of 3. While a prize waits to be confirmed, the deadline is the end of the claim
 * instead of the end of the campaign.
 */
export function campaignProgressOption(entry: CheckinCampaignEntry): CheckinProgressOption {
  const { campaign, progress, reward } = entry
  const target = campaign.target_days
  return {
    key: keyOf(entry),
    kind: 'campaign',
    title: campaign.reward_name,
    optionLabel: campaign.title,
    rule: `${campaignCountingText(campaign)}${target}天`,
    current: reward || progress.complete ? target : Math.min(target, progress.current),
    target,
    deadline: awaitsClaim(entry) ? campaign.claim_ends_at : campaign.ends_at,
    state: stateOf(entry),
    reward,
  }
}

function monthlyOption({ monthly_rewards, monthly_count }: CheckinStatus): CheckinProgressOption[] {
  // `toSorted` returns a new array, so the loaded status keeps its order.
  const milestones = monthly_rewards.toSorted((one, other) => one.days - other.days)
  // With milestones at 7, 15 and 28 days, 7 check-ins lead to 15, and 30 find no later one and
  // stay with 28. Without milestones `next` is undefined and there is no monthly option.
  const next = milestones.find(({ days }) => days > monthly_count) ?? milestones.at(-1)
  if (!next) return []
  const current = Math.min(monthly_count, next.days)
  return [
    {
      key: 'monthly',
      kind: 'monthly',
      title: `累计${next.days}天，送${next.quantity}张日卡`,
      optionLabel: '月累计日卡',
      rule: '本月累计签到',
      current,
      target: next.days,
      state: current >= next.days ? '本月奖励已达标' : `还差${next.days - current}天`,
    },
  ]
}

/** The most urgent first: prizes to confirm, then campaigns that can be won, then the month's next milestone. */
export function checkinProgressOptions(
  status: CheckinStatus,
  entries: readonly CheckinCampaignEntry[],
  now = Date.parse(status.server_time),
): CheckinProgressOption[] {
  // Neither the campaign's status nor `can_checkin` matters here: a prize won in an ended campaign
  // can still be confirmed. The id settles equal dates, so that the order doesn't depend on the
  // server's.
  const claims = entries
    .filter((entry) => awaitsClaim(entry) && claimEnd(entry) > now)
    .toSorted((one, other) => claimEnd(one) - claimEnd(other) || one.campaign.id - other.campaign.id)
  // Those that end first lead. Among equal ends, the one with fewer missing days goes ahead, then
  // the lower id.
  const running = entries
    .filter((entry) => status.can_checkin && canStillWin(entry, now))
    .toSorted(
      (one, other) =>
        end(one) - end(other) || missingDays(one) - missingDays(other) || one.campaign.id - other.campaign.id,
    )
  return [...[...claims, ...running].map(campaignProgressOption), ...monthlyOption(status)]
}

/** Returns the chosen campaign once the user has won it, to keep it on screen. Undefined if the prize has expired. */
export function keptProgressOption(
  entries: readonly CheckinCampaignEntry[],
  key: string | null,
  now: number,
): CheckinProgressOption | undefined {
  // A null key and `monthly` match no campaign, so nothing is kept for them.
  const entry = entries.find((candidate) => keyOf(candidate) === key)
  if (!entry?.reward || entry.reward.state === 'expired') return
  if (!awaitsClaim(entry) || claimEnd(entry) > now) return campaignProgressOption(entry)
}

/** Returns the next time at which the card may have to change, in ms since 1970, or `Infinity`. */
export function nextBoundary(status: CheckinStatus, entries: readonly CheckinCampaignEntry[], now: number) {
  // Only published campaigns change by their own dates. A prize to confirm adds the end of its
  // claim whatever the campaign's status.
  const times = entries.flatMap((entry) => {
    const { status: state, starts_at, enroll_ends_at, ends_at } = entry.campaign
    const own = state === 'published' ? [starts_at, enroll_ends_at, ends_at].map(Date.parse) : []
    return awaitsClaim(entry) ? [...own, claimEnd(entry)] : own
  })
  // The filter drops past times and also NaN from missing dates. If nothing is left, `Math.min`
  // without arguments gives `Infinity`. At noon on 30 January, midnight is 12 hours away and comes
  // before a campaign that closes enrolment in 5 days.
  return Math.min(...[nextDayStart(status.today), ...times].filter((time) => time > now))
}
