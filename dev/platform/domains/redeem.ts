import type {
  GiftCodeBatch,
  RedeemPreview,
  RedeemResult,
  TicketBatchPage,
  TicketRedemption,
  TicketStatus,
} from '@vostrala/api/records/commerce'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import type { GiftBatch } from '../world/commerce'
import type { User } from '../world/people'
import { grantMembership, spendTickets, ticketBalance } from './grants'

/** Gift codes and day tickets: what the user has, and turning it into membership. */
export function redeemRoutes(world: World, api: Routes) {
  const redemptions = new Map<string, string>()

  function giftCode(text: string) {
    for (const batch of world.gifts) {
      const code = batch.codes.find((entry) => entry.code === text.trim().toUpperCase())
      if (code) return { batch, code }
    }
    return refuse(400, 'code_unknown', '兑换码不存在')
  }

  function usableCode(text: string) {
    const { batch, code } = giftCode(text)
    if (code.status !== 'valid') refuse(400, 'code_used', '兑换码已使用或已作废')
    if (code.expires_at && code.expires_at <= world.clock.iso()) refuse(400, 'code_expired', '兑换码已过期')
    return { batch, code }
  }

  api.signedIn('POST /redeem/preview', (call): RedeemPreview => {
    const { batch } = usableCode(call.text('code'))
    return {
      kind: 'membership',
      value: batch.days,
      needs_club: true,
      clubs: world.clubs.map(({ id, name, price_cents }) => ({
        id,
        name,
        price_cents,
        eligible: price_cents <= batch.max_price_cents,
      })),
      club_id: null,
      club_name: '',
      max_price_cents: batch.max_price_cents,
    }
  })

  api.signedIn('POST /redeem', (call, user): RedeemResult => {
    const { batch, code } = usableCode(call.text('code'))
    const club = world.club(call.number('club_id'))
    if (!club) refuse(400, 'club_required', '请选择要兑换的俱乐部')
    if (club.price_cents > batch.max_price_cents)
      refuse(400, 'club_too_expensive', '兑换码不适用于这个俱乐部')
    Object.assign(code, {
      status: 'used',
      redeemer_user_id: user.id,
      redeemed_club_name: club.name,
      redeemed_at: world.clock.iso(),
    })
    const access_until = grantMembership(world, user.id, club.id, batch.days)
    return { kind: 'membership', days: batch.days, access_until }
  })

  function batchView({ codes, user_id: _owner, ...batch }: GiftBatch): GiftCodeBatch {
    const now = world.clock.iso()
    const valid = codes.filter((code) => code.status === 'valid' && (code.expires_at ?? '9') > now)
    return {
      ...batch,
      quantity: codes.length,
      valid_count: valid.length,
      used_count: codes.filter((code) => code.status === 'used').length,
    }
  }
  const ownGifts = (user: User) => world.gifts.filter((batch) => batch.user_id === user.id)

  api.signedIn('GET /gift-codes', (call, user) => call.page(ownGifts(user).map(batchView)))

  api.signedIn('GET /gift-codes/{id}', (call, user) => {
    const batch = ownGifts(user).find((entry) => entry.id === call.id())
    if (!batch) refuse(404, 'batch_not_found', '兑换码不存在')
    return { ...batchView(batch), codes: batch.codes }
  })

  api.signedIn('GET /me/ticket-status', (_call, user): TicketStatus => ({
    ticket_balance: ticketBalance(world, user.id),
  }))

  api.signedIn('GET /tickets', (call, user) =>
    call.page(
      world.ticketEntries.filter((entry) => entry.user_id === user.id),
      10,
    ),
  )

  api.signedIn('GET /tickets/batches', (call, user): TicketBatchPage => ({
    ...call.page(
      world.ticketBatches.filter((batch) => batch.user_id === user.id),
      10,
    ),
    balance: ticketBalance(world, user.id),
  }))

  api.signedIn('POST /tickets/redeem', (call, user): TicketRedemption => {
    const club = world.club(call.number('club_id')) ?? refuse(404, 'club_not_found', '俱乐部不存在')
    // The same request may arrive twice when its first answer got lost; it spends tickets once.
    const request = `${user.id}/${call.text('request_id')}`
    const done = redemptions.get(request)
    if (done) return { access_until_after: done }
    const quantity = call.number('quantity') ?? 0
    if (quantity < 1 || quantity > ticketBalance(world, user.id))
      refuse(400, 'not_enough_tickets', '可用日卡不足')
    spendTickets(world, user.id, quantity, club.name)
    const access_until_after = grantMembership(world, user.id, club.id, quantity)
    redemptions.set(request, access_until_after)
    return { access_until_after }
  })
}
