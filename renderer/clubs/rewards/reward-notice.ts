/*
 * Brings three kinds of grants into one shape, so that a dialog can show any gift without knowing
 * where it came from. Each kind has its own function that fills in the words, the amount and the
 * expiry, and `rewardNotices` joins the results: memberships first, then tickets, then check-ins.
 * Every notice also carries what is needed to acknowledge it.
 */
import type {
  CheckinGrant,
  LoginRewards,
  LoginRewardsAck,
  MembershipGrant,
  TicketGrant,
} from '@vostrala/api/records/rewards'

/** One gift as its dialog shows it. */
export interface RewardNotice {
  /**
   * Unique across the kinds thanks to its prefix: membership 5 and check-in 5 become
   * 'membership:5' and 'checkin:5'. Gifts already seen are remembered by this key.
   */
  key: string
  dialogTitle: string
  headline: string
  clubId: number | null
  /** Shown in place of the club's name when `clubId` is null. */
  subject: string
  amount: number
  unit: string
  expiryLabel: string
  expiryAt: string | null
  /** Shown in place of the date when `expiryAt` is null. */
  expiryText: string
  hint: string
  visitLabel: string
  /**
   * Names this one gift only, in the field that belongs to its kind.
   */
  ack: LoginRewardsAck
}

function ofMembership(grant: MembershipGrant): RewardNotice {
  const byPhrase = grant.source === 'passphrase'
  return {
    key: `membership:${grant.id}`,
    dialogTitle: byPhrase ? '口令福利已到账' : '登录福利已到账',
    headline: grant.title,
    clubId: grant.club_id,
    subject: '',
    amount: grant.days,
    unit: '天会员',
    expiryLabel: '会员有效期至',
    expiryAt: grant.access_until_after,
    expiryText: '',
    hint: byPhrase
      ? '口令会员资格已自动开通或续期，欢迎来俱乐部一起玩。'
      : '会员资格已自动开通或续期，欢迎来俱乐部一起玩。',
    visitLabel: '去俱乐部',
    ack: { ids: [grant.id] },
  }
}

/**
 * With a null date the label changes too, and the dialog shows '永久有效' in place of a date.
 */
const ticketExpiry = (expiresAt: string | null) => ({
  expiryLabel: expiresAt ? '兑换有效期至' : '兑换期限',
  expiryAt: expiresAt,
  expiryText: '永久有效',
})

/**
 * A ticket is identified by its kind and claim day together, so both go into the key and the
 * acknowledgement.
 */
function ofTicket({ kind, claim_day, ...grant }: TicketGrant): RewardNotice {
  return {
    key: `ticket:${kind}:${claim_day}`,
    dialogTitle: '日卡已到账',
    headline: grant.title,
    clubId: grant.club_id,
    subject: '平台日卡',
    amount: grant.quantity,
    unit: '张日卡',
    ...ticketExpiry(grant.expires_at),
    hint: '日卡已放入账户，可在任意俱乐部兑换 1 天会员。',
    visitLabel: grant.club_id ? '去俱乐部' : '查看日卡',
    ack: { tickets: [{ kind, claim_day }] },
  }
}

/**
 * Kinds not listed here get the general hint in `ofCheckin`.
 */
const checkinHints: Record<string, string> = {
  voucher: '签到日卡已放入账户，可在任意俱乐部兑换会员。',
  content: '奖励内容已发放，可以在俱乐部里查看。',
}

function ofCheckin(grant: CheckinGrant): RewardNotice {
  // Only vouchers can expire. Other rewards have a null date, so '已发放' is shown instead.
  const isVoucher = grant.kind === 'voucher'
  return {
    key: `checkin:${grant.id}`,
    dialogTitle: '签到奖励已到账',
    headline: grant.title,
    clubId: grant.club_id,
    subject: '',
    amount: grant.quantity,
    unit: isVoucher ? '张日卡' : '份奖励',
    ...(isVoucher
      ? ticketExpiry(grant.expires_at)
      : { expiryLabel: '发放状态', expiryAt: null, expiryText: '已发放' }),
    hint: checkinHints[grant.kind] ?? '主办方已完成发放，可以在俱乐部里查看。',
    visitLabel: '去俱乐部',
    ack: { checkin_ids: [grant.id] },
  }
}

/** Returns all gifts in the order in which they are shown. */
export const rewardNotices = ({ items, tickets, checkins }: LoginRewards): RewardNotice[] => [
  ...items.map(ofMembership),
  ...tickets.map(ofTicket),
  ...checkins.map(ofCheckin),
]
