import type * as Records from '@vostrala/api/records/clubs'
import type { Call } from '../../http/call'
import { refuse, refuseField } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import type { Club } from '../../world/clubs'
import type { User } from '../../world/people'
import type { Chat } from '../chat/service'
import { threadFor } from '../chat/threads'
import { onlineCount } from './access'
import type { Checkins } from './checkins'
import { createGatherings } from './gatherings'

interface Application extends Records.ClubApplication {
  user_id: number
}

export type Clubs = ReturnType<typeof createClubs>

export function createClubs(world: World, api: Routes, chat: Chat, checkins: Checkins) {
  const applications: Application[] = []
  const find = (call: Call) => world.club(call.id()) ?? refuse(404, 'club_not_found', '俱乐部不存在')

  function view(club: Club): Records.Club & { slug: string } {
    const { id, slug, name, description, avatar_url, theme_color, background_url, banner_url } = club
    return {
      id,
      slug,
      name,
      description,
      avatar_url,
      theme_color,
      background_url,
      banner_url,
      tags: club.tags,
      links: club.links,
      announcement: club.announcement,
      member_count: world.memberships.filter((entry) => entry.club_id === club.id).length,
      online_count: onlineCount(world, club.id),
    }
  }

  api.signedIn('GET /clubs', (call) => {
    const keyword = call.query.get('keyword') ?? ''
    return call.page(world.clubs.filter((club) => club.name.includes(keyword)).map(view), 100)
  })

  api.signedIn('GET /clubs/{id}', (call) => ({ club: view(find(call)) }))

  api.signedIn('GET /clubs/{id}/pricing', (call): Records.ClubPricing => {
    const { price_cents, list_price_cents, promo_label, promo_ends_at } = find(call)
    return { membership: { price_cents, list_price_cents, promo_label, promo_ends_at } }
  })

  api.signedIn('GET /clubs/{id}/room-events', (call) => ({
    items: world.events
      .filter((event) => event.club_id === call.id() && event.status !== 'ended')
      .map(({ id, title, game }) => ({ id, title, game })),
  }))

  api.signedIn('GET /club-applications', (_call, user) => ({
    items: applications.filter((entry) => entry.user_id === user.id),
  }))

  api.signedIn('POST /club-applications', (call, user) => {
    if (!user.realname_verified) refuse(400, 'realname_required', '实名认证后可以申请')
    if (!call.text('club_name')) refuseField('club_name', '请填写俱乐部名称')
    const application: Application = {
      id: world.nextId(),
      user_id: user.id,
      club_name: call.text('club_name'),
      status: 'pending',
      created_at: world.clock.iso(),
    }
    applications.push(application)
    return application
  })

  api.signedIn('GET /clubs/{id}/checkin', (call, user) => checkins.status(user, find(call).id))
  api.signedIn('POST /clubs/{id}/checkin/claim', (call, user) => {
    checkins.claimHeld(user, find(call).id)
    return {}
  })

  api.signedIn('GET /clubs/{id}/campaigns', (call, user) => {
    const club = find(call)
    const entries = world.campaigns
      .filter((campaign) => campaign.club_id === club.id)
      .map((campaign): Records.CheckinCampaignEntry => {
        const current = checkins.progress(campaign, user.id)
        const reward = checkins.rewardsOf(user.id, club.id).find((r) => r.campaign_id === campaign.id)
        const { can_checkin } = checkins.status(user, club.id)
        return {
          campaign,
          progress: { current, complete: current >= campaign.target_days, failed: false },
          reward: reward ? { ...reward, fulfillment_note: '' } : null,
          participant: current > 0,
          eligible: can_checkin,
          reason: can_checkin ? '' : '仅限本俱乐部有效会员参加',
        }
      })
    return call.page(entries, 10)
  })

  const content = '兑换码 FIRE-2024-CAPE，领取地址 https://www.vostrala.com/cape'
  const claimUrl = 'https://www.vostrala.com/cape'

  function contentReward(call: Call, user: User) {
    const reward = checkins.rewardsOf(user.id, find(call).id).find((r) => r.id === call.id('rewardID'))
    if (reward?.kind !== 'content') refuse(404, 'reward_not_found', '奖励不存在')
    const { reward_name, state } = reward
    const issued = state === 'issued'
    const campaign = world.campaigns.find((entry) => entry.id === reward.campaign_id)
    return {
      reward,
      detail: {
        id: reward.id,
        reward_name,
        state,
        content: issued ? content : '',
        claim_url: issued ? claimUrl : '',
        claim_link_offsets: issued ? [content.indexOf(claimUrl)] : [],
        claim_ends_at: campaign?.claim_ends_at ?? null,
      },
    }
  }

  api.signedIn('GET /clubs/{id}/checkin/rewards/{rewardID}', (call, user) => ({
    reward: contentReward(call, user).detail,
  }))

  api.signedIn('POST /clubs/{id}/checkin/rewards/{rewardID}/claim', (call, user) => {
    const { reward } = contentReward(call, user)
    if (reward.state === 'expired') refuse(409, 'reward_expired', '奖励已过领取期限')
    if (reward.state !== 'pending') return { reward: contentReward(call, user).detail, messages: [] }
    reward.state = 'issued'
    const thread = threadFor(world, 'club_service', { club_id: reward.club_id, member_user_id: user.id })
    const say = (kind: string, payload: Record<string, unknown>, sender: number | null) =>
      chat.post(thread, { kind, payload, sender_user_id: sender })
    const { id: reward_id, club_id, reward_name } = reward
    return {
      reward: contentReward(call, user).detail,
      messages: [
        say('checkin_claim', { text: `确认领取「${reward_name}」` }, user.id),
        say('checkin_reward', { club_id, reward_id, reward_name, text: '奖励已发放', phase: 'issued' }, null),
      ],
    }
  })

  const gatherings = createGatherings(world, api, chat)
  return {
    /** Changes a club, as its staff does on their own pages. */
    update(clubId: number, change: Partial<Club>) {
      Object.assign(world.club(clubId) ?? {}, change)
      world.hub.broadcast({ type: 'push.club.updated', club_id: clubId })
    },
    ban(clubId: number, userId: number) {
      const entry = world.membership(userId, clubId)
      if (entry) entry.banned_at = world.clock.iso()
      world.hub.push(userId, { type: 'push.membership' })
    },
    /** Creates a gathering that this user hosts. It starts soon, unless `starts_at` is given. Returns its id. */
    planGathering: gatherings.plan,
    /** Starts a gathering. Returns the id of its room. */
    startGathering: gatherings.start,
  }
}
