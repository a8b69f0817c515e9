import type {
  ReferralBinding,
  ReferralCode,
  ReferralPreview,
  ReferralRecord,
  ReferralReward,
  ReferralStatus,
} from '@vostrala/api/records/rewards'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { DAY } from '../world/clock'
import type { User } from '../world/people'
import { grantMembership } from './grants'

const POLICY = '2024-12'
const DAYS = { newcomer: 7, inviter: 3 }

interface Binding {
  id: number
  inviter: User
  newcomer: User
  clubId: number
  boundAt: string
  newcomerUntil: string
  inviterUntil: string
}

/** Inviting friends: the newcomer's code, and what both get for it. */
export function referralRoutes(world: World, api: Routes) {
  const bindings: Binding[] = []
  const prompted = new Map<number, string>()

  const codeOf = (user: User, clubId: number) => `YQ${user.id}${clubId}`

  function resolve(code: string) {
    for (const inviter of world.users.values()) {
      const club = world.clubs.find((entry) => codeOf(inviter, entry.id) === code.trim().toUpperCase())
      if (club) return { inviter, club }
    }
    return refuse(400, 'referral_code_unknown', '邀请码不存在')
  }

  const reward = (kind: 'newcomer' | 'inviter', id: number, until: string): ReferralReward => ({
    kind,
    days: DAYS[kind],
    grant_id: id,
    blocked_reason: '',
    access_until_after: until,
  })

  function view({ id, inviter, clubId, newcomerUntil, inviterUntil }: Binding): ReferralBinding {
    return {
      club: { id: clubId, name: world.club(clubId)?.name ?? '' },
      inviter: { nickname: inviter.nickname },
      rewards: [reward('newcomer', id, newcomerUntil), reward('inviter', id, inviterUntil)],
    }
  }

  api.signedIn('GET /me/referrals/status', (_call, user): ReferralStatus => {
    const end = Date.parse(user.created_at) + DAY
    const binding = bindings.find((entry) => entry.newcomer === user)
    return {
      can_fill: !binding && end > world.clock.now(),
      expires_at: new Date(end).toISOString(),
      server_now: world.clock.iso(),
      prompted_at: prompted.get(user.id) ?? null,
      referral: binding ? view(binding) : null,
    }
  })

  api.signedIn('POST /me/referrals/prompt', (_call, user) => {
    const show = !prompted.has(user.id)
    prompted.set(user.id, world.clock.iso())
    return { show }
  })

  api.signedIn('POST /me/referrals/preview', (call): ReferralPreview => {
    const { inviter, club } = resolve(call.text('code'))
    return {
      club: { name: club.name, avatar_url: club.avatar_url },
      inviter_name: inviter.nickname,
      newcomer_days: DAYS.newcomer,
      version: POLICY,
    }
  })

  api.signedIn('POST /me/referrals/bind', (call, user) => {
    const { inviter, club } = resolve(call.text('code'))
    if (inviter === user) refuse(400, 'referral_self', '不能填写自己的邀请码')
    if (call.text('policy_version') !== POLICY)
      refuse(409, 'referral_policy_changed', '奖励规则有更新，请重新确认')
    if (Date.parse(user.created_at) + DAY < world.clock.now())
      refuse(400, 'referral_expired', '邀请码填写期限已结束')
    if (bindings.some((entry) => entry.newcomer === user)) refuse(400, 'referral_bound', '你已经填写过邀请码')
    const binding: Binding = {
      id: world.nextId(),
      inviter,
      newcomer: user,
      clubId: club.id,
      boundAt: world.clock.iso(),
      newcomerUntil: grantMembership(world, user.id, club.id, DAYS.newcomer),
      inviterUntil: grantMembership(world, inviter.id, club.id, DAYS.inviter),
    }
    bindings.push(binding)
    return { referral: view(binding) }
  })

  api.signedIn('GET /me/referrals', (call, user) => {
    const club = Number(call.query.get('club_id'))
    const rows = bindings
      .filter((entry) => entry.inviter === user && (!club || entry.clubId === club))
      .map((entry): ReferralRecord => ({
        id: entry.id,
        new_user: { nickname: entry.newcomer.nickname },
        bound_at: entry.boundAt,
        rewards: view(entry).rewards,
      }))
    return call.page(rows, 10)
  })

  api.signedIn('POST /clubs/{id}/referral-code', (call, user): ReferralCode => {
    const club = world.club(call.id()) ?? refuse(404, 'club_not_found', '俱乐部不存在')
    return {
      code: codeOf(user, club.id),
      enabled: true,
      club: { name: club.name },
      newcomer_days: DAYS.newcomer,
      inviter_days: DAYS.inviter,
    }
  })
}
