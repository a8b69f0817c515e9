import { randomBytes } from 'node:crypto'
import { refuse } from '../http/refusal'
import type { World } from '../world'
import { DAY } from '../world/clock'
import { platformPrices, type GiftBatch } from '../world/commerce'

/** What users get for purchases, codes and rewards: memberships, day tickets and gift codes. */

function tellMembership(world: World, userId: number) {
  world.hub.push(userId, { type: 'push.membership' })
}

export function refuseBanned(world: World, userId: number, clubId: number) {
  if (world.membership(userId, clubId)?.banned_at) refuse(403, 'club_banned', '你已被该俱乐部封禁')
}

/** Ends all of the user's memberships: now, or in this many milliseconds. */
export function endMemberships(world: World, userId: number, inMs = -1000) {
  // Clients warn only about the membership that ends last. If the ends differed by a millisecond, chance would pick it.
  const end = world.clock.iso(inMs)
  for (const entry of world.memberships) {
    if (entry.user_id === userId && entry.access_until) entry.access_until = end
  }
  tellMembership(world, userId)
}

/** Adds days to the current membership, or starts one. Returns its new end. */
export function grantMembership(world: World, userId: number, clubId: number, days: number): string {
  const now = world.clock.now()
  let entry = world.membership(userId, clubId)
  if (!entry) {
    entry = {
      club_id: clubId,
      user_id: userId,
      access_until: null,
      joined_at: world.clock.iso(),
      banned_at: null,
    }
    world.memberships.push(entry)
  }
  const from = Math.max(now, Date.parse(entry.access_until ?? '') || 0)
  entry.access_until = new Date(from + days * DAY).toISOString()
  tellMembership(world, userId)
  return entry.access_until
}

const usable = (world: World, userId: number) =>
  world.ticketBatches
    .filter((batch) => batch.user_id === userId && batch.remaining > 0)
    .filter((batch) => !batch.expires_at || batch.expires_at > world.clock.iso())
    .sort((one, other) => (one.expires_at || '9').localeCompare(other.expires_at || '9'))

export function ticketBalance(world: World, userId: number): number {
  return usable(world, userId).reduce((sum, batch) => sum + batch.remaining, 0)
}

function enterTicketChange(world: World, user_id: number, delta: number, note: string, club: string) {
  world.ticketEntries.unshift({
    id: world.nextId(),
    user_id,
    delta,
    note,
    created_at: world.clock.iso(),
    source_club_name: delta > 0 ? club : '',
    target_club_name: delta > 0 ? '' : club,
  })
  // `ticket-batches` is left out on purpose: a client must know by itself that the batches have changed, too.
  world.hub.push(user_id, { type: 'push.resources', domains: ['ticket-status', 'ticket-ledger'] })
}

export function grantTickets(
  world: World,
  userId: number,
  quantity: number,
  source: string,
  note: string,
  { clubName = '', validDays = 0 } = {},
) {
  world.ticketBatches.unshift({
    id: world.nextId(),
    user_id: userId,
    source,
    source_club_name: clubName,
    quantity,
    remaining: quantity,
    expires_at: validDays ? world.clock.iso(validDays * DAY) : '',
  })
  enterTicketChange(world, userId, quantity, note, clubName)
}

/** Spends day tickets. Those that expire first are taken first. */
export function spendTickets(world: World, userId: number, quantity: number, clubName: string) {
  let left = quantity
  for (const batch of usable(world, userId)) {
    const taken = Math.min(batch.remaining, left)
    batch.remaining -= taken
    left -= taken
  }
  enterTicketChange(world, userId, -quantity, '兑换会员', clubName)
}

export function grantGiftCodes(world: World, userId: number, quantity: number, orderNo: string): GiftBatch {
  const batch: GiftBatch = {
    id: world.nextId(),
    user_id: userId,
    order_no: orderNo,
    days: 30,
    max_price_cents: platformPrices.membership.list_price_cents,
    created_at: world.clock.iso(),
    codes: Array.from({ length: quantity }, () => ({
      id: world.nextId(),
      code: `GIFT-${randomBytes(2).toString('hex')}-${randomBytes(2).toString('hex')}`.toUpperCase(),
      status: 'valid',
      expires_at: world.clock.iso(7 * DAY),
    })),
  }
  world.gifts.unshift(batch)
  return batch
}
