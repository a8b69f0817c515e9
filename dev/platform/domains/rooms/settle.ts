/*
 * Settles a stay in a room: the time since the seat was taken becomes experience, and the new
 * total decides which medals the user gets. The user's record is saved first, then come medals,
 * the ledger row and the push. Call it once per stay: it leaves `joined_at` as it is, so a second
 * call would count the same minutes again.
 */
import type { SettleResult } from '@vostrala/api/records/rooms'
import type { World } from '../../world'
import { MINUTE } from '../../world/clock'
import { ledgerBlanks } from '../../world/ledger'
import type { User } from '../../world/people'
import type { Room, Seat } from '../../world/rooms'

/** How many minutes in a month earn experience in one game. */
export const MONTHLY_CAP = 6_000

/** Turns the stay into experience and gives the titles that it reaches. */
export function settleStay(world: World, room: Room, seat: Seat, user: User): SettleResult {
  const minutes = Math.floor((world.clock.now() - seat.joined_at) / MINUTE)
  const record = user.games.get(room.game) ?? { exp: 0, minutes: 0, rooms_played: 0, month_minutes: 0 }
  // With 5,950 minutes this month, a stay of 120 earns only 50. The record then holds 6,070, which
  // makes the remainder negative, so the outer `max` keeps later stays at 0.
  const exp = Math.max(Math.min(minutes, MONTHLY_CAP - record.month_minutes), 0)
  user.games.set(room.game, {
    exp: record.exp + exp,
    minutes: record.minutes + minutes,
    rooms_played: record.rooms_played + 1,
    month_minutes: record.month_minutes + minutes,
  })
  const total = record.exp + exp
  // One long stay can reach several medals at once. Those the user already has are left out, so
  // none is awarded twice.
  const reached = world.medals.filter(
    (medal) =>
      medal.kind === 'exp' &&
      medal.game === room.game &&
      medal.exp_required <= total &&
      !user.medals.has(medal.id),
  )
  for (const medal of reached) {
    user.medals.set(medal.id, { awarded_at: world.clock.iso(), note: '' })
    // Slot 0 of this game is emptied for the new medal; other slots and games stay. If several are
    // reached, the last in `world.medals` ends up worn.
    user.worn = user.worn.filter((worn) => worn.game !== room.game || worn.slot > 0)
    user.worn.push({ game: room.game, medal_id: medal.id, slot: 0 })
  }
  if (exp) {
    world.ledger.push({
      id: world.nextId(),
      user_id: user.id,
      points_delta: Math.floor(exp / 60),
      game: room.game,
      reason: 'room_time',
      ...ledgerBlanks,
      room_title: room.title,
      created_at: world.clock.iso(),
    })
  }
  if (reached.length) {
    const medals = reached.map((medal) => ({ ...medal, code: String(medal.id) }))
    world.hub.push(user.id, { type: 'push.medal.awarded', medals })
  }
  return {
    settled: true,
    exp,
    minutes,
    game: room.game,
    total_exp: total,
    new_medals: reached,
  }
}
