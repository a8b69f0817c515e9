/*
 * Exchanges gift codes and day tickets for membership time, and lists what the user owns of both.
 * Preview and redemption of a code share `usableCode`, so they refuse the same codes. Both
 * exchanges make all their checks first, then use up the code or tickets, and then call
 * `grantMembership`. A refused request therefore costs the user nothing.
 */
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
import { grantMembership, refuseBanned, spendTickets, ticketBalance } from './grants'

/** The user's gift codes and day tickets, and their exchange for membership time. */
export function redeemRoutes(world: World, api: Routes) {
  // Finished ticket exchanges by user and request id. `content` is the club and quantity, which
  // shows whether a repeated id really belongs to the same request.
  const redemptions = new Map<string, { content: string; access_until_after: string }>()

  function giftCode(text: string) {
    for (const batch of world.gifts) {
      // Surrounding spaces and lowercase letters in the input don't matter, since stored codes are
      // compared with the trimmed, uppercase text.
      const code = batch.codes.find((entry) => entry.code === text.trim().toUpperCase())
      if (code) return { batch, code }
    }
    return refuse(400, 'code_unknown', '兑换码不存在')
  }

  function usableCode(text: string) {
    const { batch, code } = giftCode(text)
    if (code.status !== 'valid') refuse(400, 'code_used', '兑换码已使用或已作废')
    // Both times are ISO strings, which sort in order of time when compared as text. A code
    // without `expires_at` doesn't expire.
    if (code.expires_at && code.expires_at <= world.clock.iso()) refuse(400, 'code_expired', '兑换码已过期')
    return { batch, code }
  }

  api.signedIn('POST /redeem/preview', (call): RedeemPreview => {
    const { batch } = usableCode(call.text('code'))
    // A batch may be bound to a club. If it isn't, the preview lists every club and marks those
    // within the batch's price limit as eligible.
    const bound = world.club(batch.club_id ?? null)
    return {
      kind: 'membership',
      value: batch.days,
      needs_club: !bound,
      clubs: (bound ? [] : world.clubs).map(({ id, name, price_cents }) => ({
        id,
        name,
        price_cents,
        eligible: price_cents <= batch.max_price_cents,
      })),
      club_id: bound?.id ?? null,
      club_name: bound?.name ?? '',
      max_price_cents: batch.max_price_cents,
    }
  })

  api.signedIn('POST /redeem', (call, user): RedeemResult => {
    const { batch, code } = usableCode(call.text('code'))
    // The batch's own club takes precedence, and a `club_id` in the request counts only for an
    // unbound batch.
    const club = world.club(batch.club_id ?? call.number('club_id'))
    if (!club) refuse(400, 'club_required', '请选择要兑换的俱乐部')
    refuseBanned(world, user.id, club.id)
    if (club.price_cents > batch.max_price_cents)
      refuse(400, 'club_too_expensive', '兑换码不适用于这个俱乐部')
    // Changes the entry inside its batch, so the code fails the status check in `usableCode` from
    // now on and the owner's list shows who used it.
    Object.assign(code, {
      status: 'used',
      redeemer_user_id: user.id,
      redeemed_club_name: club.name,
      redeemed_at: world.clock.iso(),
    })
    const access_until = grantMembership(world, user.id, club.id, batch.days)
    return { kind: 'membership', days: batch.days, access_until }
  })

  // Takes the codes, the owner and the club out of the batch, so that the spread below doesn't
  // send them to the client.
  function batchView({ codes, user_id: _owner, club_id: _club, ...batch }: GiftBatch): GiftCodeBatch {
    const now = world.clock.iso()
    // "9" sorts after any current ISO date, so codes without an expiry count as valid. Expired
    // codes are in neither count: of 5 codes with 2 used and 1 expired, the quantity is 5, valid 2
    // and used 2.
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
    // The detail view adds the codes themselves. Nicknames are looked up on each request, so they
    // follow later changes of name.
    const codes = batch.codes.map((code) => ({
      ...code,
      redeemer_nickname: world.user(code.redeemer_user_id ?? 0)?.nickname,
    }))
    return { ...batchView(batch), codes }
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
    if (!world.settings.features.ticket_usage) refuse(403, 'feature_disabled', '日卡暂不可使用')
    // Accepts 36 characters of lowercase hex digits and hyphens, the shape of a UUID. Uppercase
    // letters are refused.
    if (!/^[\da-f-]{36}$/.test(call.text('request_id'))) refuse(400, 'invalid_argument', '请求编号不合法')
    const quantity = call.number('quantity') ?? 0
    // A client that missed the answer sends the same request again. The tickets must be spent only once.
    const request = `${user.id}/${call.text('request_id')}`
    const content = `${club.id}/${quantity}`
    const done = redemptions.get(request)
    if (done && done.content !== content) refuse(409, 'request_reused', '这个请求编号已用于另一次兑换')
    // Must come before the checks of quantity and balance. The first request has already spent the
    // tickets, so a repeat could otherwise fail for lack of them.
    if (done) return { access_until_after: done.access_until_after }
    if (!Number.isInteger(quantity) || quantity < 1 || quantity > 200)
      refuse(400, 'quantity_out_of_range', '兑换数量不合法')
    if (quantity > ticketBalance(world, user.id)) refuse(400, 'not_enough_tickets', '可用日卡不足')
    refuseBanned(world, user.id, club.id)
    spendTickets(world, user.id, quantity, club.name)
    // One ticket is worth one day, so the same quantity is spent and granted.
    const access_until_after = grantMembership(world, user.id, club.id, quantity)
    // Recorded only after success. A request that was refused can be sent again under the same id,
    // even with other content.
    redemptions.set(request, { content, access_until_after })
    return { access_until_after }
  })
}
