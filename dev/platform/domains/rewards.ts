import type { LoginRewards, MembershipGrant, TicketGrant } from '@vostrala/api/records/rewards'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { chinaDay } from '../world/clock'
import { FIRST_CLUB } from '../world/clubs'
import { FIRST_USER } from '../world/people'
import { grantMembership, grantTickets } from './grants'

/** Gifts that the platform credits by itself and announces until the user has seen them. */
export function createRewards(world: World, api: Routes) {
  const memberships: (MembershipGrant & { user_id: number })[] = []
  const tickets: (TicketGrant & { user_id: number })[] = []
  const drop = <T>(list: T[], seen: (entry: T) => boolean) => {
    for (const entry of list.filter(seen)) list.splice(list.indexOf(entry), 1)
  }

  api.signedIn('GET /me/login-membership-rewards', (_call, user): LoginRewards => ({
    items: memberships.filter((entry) => entry.user_id === user.id),
    tickets: tickets.filter((entry) => entry.user_id === user.id),
    checkins: [],
  }))

  api.signedIn('POST /me/login-membership-rewards/ack', (call, user) => {
    const ids = call.numbers('ids')
    drop(memberships, (entry) => entry.user_id === user.id && ids.includes(entry.id))
    const given = (call.body.tickets ?? []) as { kind: string; claim_day: string }[]
    drop(tickets, (entry) => {
      const same = given.some(({ kind, claim_day }) => kind === entry.kind && claim_day === entry.claim_day)
      return entry.user_id === user.id && same
    })
    return {}
  })

  const controls = {
    membership(userId: number, clubId: number, days: number, source: 'login' | 'passphrase' = 'login') {
      memberships.push({
        id: world.nextId(),
        user_id: userId,
        source,
        title: source === 'login' ? '欢迎回来' : '口令福利',
        club_id: clubId,
        days,
        access_until_after: grantMembership(world, userId, clubId, days),
      })
    },
    tickets(userId: number, quantity: number) {
      const claim_day = chinaDay(world.clock.now())
      tickets.push({
        user_id: userId,
        kind: 'daily',
        claim_day,
        title: '每日登录奖励',
        club_id: null,
        quantity,
        expires_at: null,
      })
      grantTickets(world, userId, quantity, 'daily', '每日登录奖励')
    },
  }
  if (world.settings.lively) {
    controls.membership(FIRST_USER, FIRST_CLUB, 1)
    controls.tickets(FIRST_USER, 2)
  }
  return controls
}

export type Rewards = ReturnType<typeof createRewards>
