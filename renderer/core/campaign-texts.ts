import type { CheckinCampaign } from '@vostrala/api/records/clubs'

const audiences: Record<string, string> = {
  all: '所有符合本俱乐部签到资格的玩家',
  new_online: '活动期间首次上线的新用户',
  new_member: '活动期间首次加入本俱乐部的成员',
}

const streakModes: Record<string, string> = {
  cumulative: '活动期间累计签到，允许断签，跨月不重置',
  any: '任意连续签到，断签可重新开始',
  first_checkin: '首次参与日起连续签到，中断即失败',
  first_online: '首次上线日起连续签到，中断即失败',
}

/** Returns who may take part. Empty for an `audience` that this version doesn't know. */
export const campaignAudienceText = ({ audience }: CheckinCampaign): string => audiences[audience] ?? ''

/** Returns how the days are counted. Empty for a `streak_mode` that this version doesn't know. */
export const campaignStreakText = ({ streak_mode }: CheckinCampaign): string => streakModes[streak_mode] ?? ''

/** The words before a number of days, as in "连续签到7天". */
export const campaignCountingText = ({ streak_mode }: CheckinCampaign): string =>
  streak_mode === 'cumulative' ? '累计签到' : '连续签到'
