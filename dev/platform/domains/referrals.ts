/*
 * Lets a newcomer enter a friend's code once, within a day of creating the account, and gives both
 * sides membership time for the code's club. The client previews a code first and then binds it,
 * sending back the policy version from the preview. Both steps go through `readCode`, so a code
 * that became unusable in between is still refused. Bindings are kept in one list, newest first,
 * which serves the newcomer's status as well as the inviter's records.
 */
import type {
  ReferralBinding,
  ReferralCode,
  ReferralPreview,
  ReferralRecord,
  ReferralReward,
  ReferralStatus,
} from '@vostrala/api/records/rewards'
import type { Call } from '../http/call'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { DAY, HOUR } from '../world/clock'
import { FIRST_CLUB } from '../world/clubs'
import { FIRST_USER, type User } from '../world/people'
import { grantMembership } from './grants'

/**
 * The preview returns this value and the bind route demands it back, so a client can't accept
 * rules other than the ones in force.
 */
const POLICY = '2024-12'
const DAYS = { newcomer: 7, inviter: 3 }
/** This club gives no rewards for invitations at present. */
const CLOSED_CLUB = FIRST_CLUB + 4

interface Binding {
  id: number
  inviterId: number
  /**
   * Seeded newcomers have no account and carry id 0. Real ones hold the user object itself, so a
   * changed nickname shows up in the inviter's list.
   */
  newcomer: Pick<User, 'id' | 'nickname'>
  clubId: number
  boundAt: string
  rewards: ReferralReward[]
}

const manners = ['早睡的', '加班的', '迷路的', '摸鱼的', '满级的', '热心的']
const animals = ['河马', '企鹅', '水獭', '仓鼠', '狐狸', '考拉']

/** The first account has invited many friends. The rewards for the latest two are still pending. */
function seedBindings(world: World): Binding[] {
  // Six animals with six manners each make 36 names, enough for several pages of 10.
  const names = animals.flatMap((animal) => manners.map((manner) => manner + animal))
  const reasons = ['', '好友完成实名认证后发放']
  return names.map((nickname, index) => {
    const id = world.nextId()
    return {
      id,
      inviterId: FIRST_USER,
      newcomer: { id: 0, nickname },
      clubId: FIRST_CLUB,
      boundAt: world.clock.iso(-(index * 29 + 3) * HOUR),
      rewards: [
        {
          kind: 'inviter',
          days: DAYS.inviter,
          grant_id: index in reasons ? undefined : id,
          blocked_reason: reasons[index] ?? '',
        },
      ],
    }
  })
}

/** Invitations of friends: the code that a newcomer enters, and the rewards for both. */
export function createReferrals(world: World, api: Routes) {
  const bindings = seedBindings(world)
  const prompted = new Map<number, string>()

  // Codes aren't stored. The same user and club give the same code each time, and `readCode`
  // recognises one by building the codes of all users and clubs until one matches.
  const codeOf = (userId: number, clubId: number) => `YQ${userId}${clubId}`
  const windowEnd = (user: User) => Date.parse(user.created_at) + DAY
  const bindingOf = (user: User) => bindings.find(({ newcomer }) => newcomer.id === user.id)

  /** Returns the inviter and the club of a code. Refuses users who may not enter the code. */
  function readCode(call: Call, user: User) {
    // Checks the newcomer before the code, so a user who is already bound or too late gets that
    // answer whatever the code says. The moment at which the window ends already counts as too
    // late.
    if (bindingOf(user)) refuse(400, 'referral_bound', '你已经填写过邀请码')
    if (windowEnd(user) <= world.clock.now()) refuse(400, 'referral_expired', '邀请码填写期限已结束')
    const code = call.text('code')
    for (const inviter of world.users.values()) {
      const club = world.clubs.find(({ id }) => codeOf(inviter.id, id) === code)
      if (!club) continue
      if (inviter === user) refuse(400, 'referral_self', '不能填写自己的邀请码')
      if (club.id === CLOSED_CLUB) refuse(400, 'referral_closed', '该俱乐部暂未开放邀请奖励')
      return { inviter, club }
    }
    return refuse(400, 'referral_code_unknown', '邀请码不存在')
  }

  // Grants the membership time immediately and returns the record of it. Call it only after all
  // checks have passed.
  function reward(kind: 'newcomer' | 'inviter', userId: number, clubId: number): ReferralReward {
    const days = DAYS[kind]
    const access_until_after = grantMembership(world, userId, clubId, days)
    return { kind, days, grant_id: world.nextId(), blocked_reason: '', access_until_after }
  }

  const view = ({ inviterId, clubId, rewards }: Binding): ReferralBinding => ({
    club: { id: clubId, name: world.club(clubId)?.name ?? '' },
    inviter: { nickname: world.user(inviterId)?.nickname ?? '' },
    rewards,
  })

  api.signedIn('GET /me/referrals/status', (_call, user): ReferralStatus => {
    const binding = bindingOf(user)
    return {
      can_fill: !binding && windowEnd(user) > world.clock.now(),
      expires_at: new Date(windowEnd(user)).toISOString(),
      server_now: world.clock.iso(),
      prompted_at: prompted.get(user.id) ?? null,
      referral: binding ? view(binding) : null,
    }
  })

  api.signedIn('POST /me/referrals/prompt', (_call, user) => {
    // True on the first call for a user and false afterwards. The time is overwritten on each
    // call, so `prompted_at` in the status is that of the latest prompt.
    const show = !prompted.has(user.id)
    prompted.set(user.id, world.clock.iso())
    return { show }
  })

  api.signedIn('POST /me/referrals/preview', (call, user): ReferralPreview => {
    const { inviter, club } = readCode(call, user)
    return {
      club: { name: club.name, avatar_url: club.avatar_url },
      inviter_name: inviter.nickname,
      newcomer_days: DAYS.newcomer,
      version: POLICY,
    }
  })

  api.signedIn('POST /me/referrals/bind', (call, user) => {
    const { inviter, club } = readCode(call, user)
    // Has to stay ahead of the binding below, because building its rewards already extends both
    // memberships.
    if (call.text('policy_version') !== POLICY)
      refuse(409, 'referral_policy_changed', '奖励规则有更新，请重新确认')
    const binding: Binding = {
      id: world.nextId(),
      inviterId: inviter.id,
      newcomer: user,
      clubId: club.id,
      boundAt: world.clock.iso(),
      rewards: [reward('newcomer', user.id, club.id), reward('inviter', inviter.id, club.id)],
    }
    // Added at the front to keep the newest first, since the inviter's list is paged without
    // sorting.
    bindings.unshift(binding)
    return { referral: view(binding) }
  })

  api.signedIn('GET /me/referrals', (call, user) => {
    // A missing `club_id` becomes 0, which turns the club filter off and returns the invitations
    // for all clubs.
    const club = Number(call.query.get('club_id'))
    const rows = bindings
      .filter((entry) => entry.inviterId === user.id && (!club || entry.clubId === club))
      .map(({ id, newcomer, boundAt, rewards }): ReferralRecord => ({
        id,
        new_user: { nickname: newcomer.nickname },
        bound_at: boundAt,
        rewards,
      }))
    return call.page(rows, 10)
  })

  // The closed club still gets a code, but with `enabled` false. Entering that code is refused in
  // `readCode`.
  api.signedIn('POST /clubs/{id}/referral-code', (call, user): ReferralCode => {
    const club = world.club(call.id()) ?? refuse(404, 'club_not_found', '俱乐部不存在')
    return {
      code: codeOf(user.id, club.id),
      enabled: club.id !== CLOSED_CLUB,
      club: { name: club.name },
      newcomer_days: DAYS.newcomer,
      inviter_days: DAYS.inviter,
    }
  })

  return { codeOf }
}

export type Referrals = ReturnType<typeof createReferrals>
