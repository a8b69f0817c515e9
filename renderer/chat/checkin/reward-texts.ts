/*
 * Chooses the short Chinese phrases that tell a user how a check-in reward, milestone or campaign
 * stands. A milestone or campaign shows its reward's state once there is a reward, and otherwise
 * falls back to progress such as counted days. The functions only read the records they are given.
 */
import type {
  CampaignReward,
  CheckinCampaignEntry,
  CheckinMilestone,
  CheckinStatus,
} from '@vostrala/api/records/clubs'
import { campaignCountingText } from '../../core/campaign-texts'

type Reward = Pick<CampaignReward, 'kind' | 'state'>

export const amountText = (quantity: number, kind: string, name = '') =>
  `${quantity} ${kind === 'voucher' ? '张日卡' : `份${name}`}`

export function rewardStateText({ kind, state }: Reward, heldVoucher = '待到账'): string {
  if (state === 'expired') return '领取已过期'
  if (state === 'fulfilled') return '已发放'
  if (state === 'issued') return kind === 'content' ? '已发放' : '已到账'
  if (kind === 'voucher') return heldVoucher
  return kind === 'content' ? '待确认领取' : '待主办方发放'
}

export function milestoneText(status: CheckinStatus, { days }: CheckinMilestone): string {
  const reward = status.rewards.find(
    ({ month, milestone_days }) => month?.startsWith(status.month) && milestone_days === days,
  )
  // The count is capped, so 9 days towards a 7-day milestone read "7 / 7 天".
  if (!reward) return `${Math.min(status.monthly_count, days)} / ${days} 天`
  return reward.state === 'expired' || reward.state === 'issued' ? rewardStateText(reward) : '已达标，待到账'
}

function earnedText({ kind, state }: Reward): string {
  switch (state) {
    case 'pending':
      if (kind === 'content') return '待确认领取'
      return kind === 'manual' ? '已获得，待主办方发放' : '已获得，待到账'
    case 'issued':
      return kind === 'content' ? '奖励已发放' : '奖励已到账'
    case 'fulfilled':
      return '奖品已发放'
    case 'expired':
      return '领取已过期'
    default:
      return ''
  }
}

/** Describes the user's progress or result in a campaign, in one line. */
export function campaignStatusText(entry: CheckinCampaignEntry, now = Date.now()): string {
  const { campaign, progress, reward } = entry
  // The first matching check wins. The reward comes first, so a user who has earned one still sees
  // it after the campaign has ended or paused.
  if (reward) return earnedText(reward)
  if (progress.failed) return '本次连续签到已中断'
  // The end time decides even while `status` still says something else.
  if (campaign.status === 'ended' || now >= Date.parse(campaign.ends_at)) return '活动已结束'
  if (campaign.status === 'paused') return '活动已暂停'
  if (now < Date.parse(campaign.starts_at)) return '尚未开始'
  // A `stock` of 0 skips this check, so such a campaign isn't shown as full.
  if (campaign.stock > 0 && campaign.allocated >= campaign.stock) return '奖励名额已满'
  if (!entry.eligible) return entry.reason
  if (!entry.participant) return '签到后自动参与'
  return `已${campaignCountingText(campaign)} ${progress.current} / ${campaign.target_days} 天`
}
