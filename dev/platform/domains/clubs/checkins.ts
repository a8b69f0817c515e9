import type {
  CheckinResultPayload,
  CheckinReward,
  CheckinRewardPayload,
  CheckinStatus,
} from '@vostrala/api/records/clubs'
import { refuse } from '../../http/refusal'
import type { World } from '../../world'
import { chinaDay, DAY } from '../../world/clock'
import { checkinKey, type Campaign } from '../../world/clubs'
import type { User } from '../../world/people'
import type { Thread } from '../../world/threads'
import { grantTickets, ticketBalance } from '../grants'
import { membershipState } from './access'

interface Reward extends CheckinReward {
  user_id: number
  club_id: number
  /** 0 for a monthly milestone. */
  campaign_id: number
}

const milestones = [
  { days: 7, quantity: 1 },
  { days: 15, quantity: 2 },
  { days: 25, quantity: 3 },
]

/** The highest balance of day tickets. Rewards that would exceed it wait until they fit. */
const TICKET_LIMIT = 300

/** The daily check-ins of each club, and the rewards for the month's milestones and for campaigns. */
export function createCheckins(world: World) {
  const rewards: Reward[] = []
  const today = () => chinaDay(world.clock.now())

  function daysOf(userId: number, clubId: number): Set<string> {
    const key = checkinKey(userId, clubId)
    const days = world.checkins.get(key) ?? new Set<string>()
    world.checkins.set(key, days)
    return days
  }

  /** Counts the consecutive days with a check-in up to today. Today's check-in may still be missing. */
  function streak(days: Set<string>): number {
    let count = 0
    let at = world.clock.now() - (days.has(today()) ? 0 : DAY)
    for (; days.has(chinaDay(at)); at -= DAY) count++
    return count
  }

  function progress(campaign: Campaign, userId: number): number {
    const days = daysOf(userId, campaign.club_id)
    const from = chinaDay(Date.parse(campaign.starts_at))
    return campaign.streak_mode === 'cumulative'
      ? [...days].filter((day) => day >= from).length
      : streak(days)
  }

  function grant(user: User, clubId: number, part: Partial<Reward>): Reward {
    const reward: Reward = {
      id: world.nextId(),
      user_id: user.id,
      club_id: clubId,
      campaign_id: 0,
      kind: 'voucher',
      state: 'pending',
      quantity: 1,
      reward_name: '平台日卡',
      campaign_title: '',
      month: today().slice(0, 7),
      milestone_days: 0,
      blocked_reason: '',
      ...part,
    }
    rewards.push(reward)
    credit(reward)
    return reward
  }

  const campaignOf = (reward: Reward) => world.campaigns.find(({ id }) => id === reward.campaign_id)
  const isHeld = ({ kind, state }: Reward) => kind === 'voucher' && state === 'pending'

  function credit(reward: Reward) {
    if (!isHeld(reward)) return
    const fits = ticketBalance(world, reward.user_id) + reward.quantity <= TICKET_LIMIT
    reward.blocked_reason = fits ? '' : '日卡余额已达上限'
    if (!fits) return
    reward.state = 'issued'
    const campaign = campaignOf(reward)
    const [source, note] = campaign ? ['campaign', '活动奖励'] : ['monthly', '月累计签到奖励']
    grantTickets(world, reward.user_id, reward.quantity, source, note, {
      clubName: world.club(reward.club_id)?.name,
      validDays: campaign ? (campaign.validity_days ?? 0) : 30,
    })
  }

  /** The user's rewards at the club as they stand now, newest first. */
  function rewardsOf(userId: number, clubId: number): Reward[] {
    const own = rewards.filter((reward) => reward.user_id === userId && reward.club_id === clubId)
    for (const reward of own) {
      const overdue = Date.parse(campaignOf(reward)?.claim_ends_at ?? '') <= world.clock.now()
      if (overdue && reward.kind === 'content' && reward.state === 'pending') reward.state = 'expired'
    }
    return own.toReversed()
  }

  const isRunning = ({ status, starts_at, ends_at, stock, allocated }: Campaign) =>
    status === 'published' &&
    starts_at <= world.clock.iso() &&
    world.clock.iso() < ends_at &&
    (!stock || allocated < stock)

  const reachMilestones = (user: User, clubId: number, monthly: number) =>
    milestones
      .filter(({ days }) => days === monthly)
      .map(({ days, quantity }) => grant(user, clubId, { milestone_days: days, quantity }))

  const completeCampaigns = (user: User, clubId: number) =>
    world.campaigns
      .filter((campaign) => campaign.club_id === clubId && isRunning(campaign))
      .filter((campaign) => progress(campaign, user.id) >= campaign.target_days)
      .filter((campaign) => !rewards.some((r) => r.campaign_id === campaign.id && r.user_id === user.id))
      .map((campaign) => {
        campaign.allocated += 1
        return grant(user, clubId, {
          campaign_id: campaign.id,
          kind: campaign.reward_kind,
          quantity: campaign.reward_quantity,
          reward_name: campaign.reward_name,
          campaign_title: campaign.title,
        })
      })

  const monthly = (days: Set<string>) => [...days].filter((day) => day.startsWith(today().slice(0, 7)))

  return {
    rewardsOf,
    progress,
    claimHeld: (user: User, clubId: number) => rewardsOf(user.id, clubId).toReversed().forEach(credit),
    status(user: User, clubId: number): CheckinStatus {
      const days = daysOf(user.id, clubId)
      const inMonth = monthly(days)
      const own = rewardsOf(user.id, clubId)
      return {
        enabled: world.settings.features.club_checkins,
        can_checkin: membershipState(world, user.id, clubId) === 'active',
        checked_today: days.has(today()),
        month: today().slice(0, 7),
        today: today(),
        days: inMonth,
        monthly_count: inMonth.length,
        current_streak: streak(days),
        monthly_rewards: milestones,
        pending_voucher_rewards: own.filter(isHeld).length,
        rewards: own.slice(0, 100),
        server_time: world.clock.iso(),
      }
    },
    /** Refuses a check-in that is in the wrong conversation, without an active membership or for another day. */
    check(user: User, thread: Thread, expectedDay: unknown) {
      if (thread.kind !== 'club_service' || thread.member_user_id !== user.id) {
        refuse(400, 'checkin_wrong_place', '请在自己的管家会话里签到')
      }
      if (membershipState(world, user.id, thread.club_id ?? 0) !== 'active') {
        refuse(403, 'club_membership_required', '仅限本俱乐部有效会员签到')
      }
      if (expectedDay && expectedDay !== today())
        refuse(409, 'checkin_day_changed', '签到日期已变化，请重新签到')
    },
    record(user: User, clubId: number) {
      const days = daysOf(user.id, clubId)
      const recorded = !days.has(today())
      days.add(today())
      const count = monthly(days).length
      // A second check-in on the same day still counts for campaigns that have started since the first.
      const won = [
        ...(recorded ? reachMilestones(user, clubId, count) : []),
        ...completeCampaigns(user, clubId),
      ]
      return {
        result: {
          recorded,
          day: today(),
          monthly_count: count,
          current_streak: streak(days),
          rewards: won.map(({ id, quantity, kind, reward_name, state }) => ({
            id,
            quantity,
            kind,
            name: reward_name,
            state,
          })),
        } satisfies CheckinResultPayload,
        greeting: recorded ? '早点休息，明天见。' : '',
        rewards: won
          .filter((reward) => reward.kind === 'content')
          .map(
            (reward) =>
              ({
                club_id: clubId,
                reward_id: reward.id,
                reward_name: reward.reward_name,
                text: `恭喜，你完成了「${reward.campaign_title}」`,
                phase: 'invitation',
              }) satisfies CheckinRewardPayload,
          ),
      }
    },
  }
}

export type Checkins = ReturnType<typeof createCheckins>
