import { isId } from '@vostrala/api/id'
import type { HonorMedal, MainMedal } from '@vostrala/api/records/people'

export interface SlotSeen {
  medal: MainMedal | null
  honor?: HonorMedal[]
}

/** What one reply says about a user; absent fields are unknown, not empty. */
export interface PersonSeen {
  id: number
  nickname?: string
  avatar_url?: string
  medals?: Record<string, SlotSeen>
  /** Whether `medals` contains everything that the user wears, not only the medals of some games. */
  medalsComplete?: boolean
}

export interface ClubSeen {
  id: number
  name: string
  slug: string
  avatar_url?: string
  theme_color?: string
}

type Fields = Record<string, unknown>

const MAX_DEPTH = 12
/** A record may contain several users. The names of their fields then begin with different prefixes. */
const prefixes = ['', 'host_', 'sender_', 'rater_', 'redeemer_']

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** Fills in the fields that the server left out of a title. */
export const fullTitle = ({ id, name, icon_url, rarity, color }: HonorMedal): MainMedal => ({
  id: id ?? 0,
  name,
  icon_url: icon_url ?? '',
  rarity: rarity ?? 'common',
  color: color ?? '',
})

function wornMedals(record: Fields, prefix: string, game: string): PersonSeen['medals'] {
  const name = text(record[`${prefix}medal_name`])
  const honors = record[`${prefix}honor_medals`]
  if (name === undefined && !Array.isArray(honors)) return undefined
  const medal = name
    ? fullTitle({
        name,
        icon_url: text(record[`${prefix}medal_icon_url`]),
        rarity: text(record[`${prefix}medal_rarity`]),
        color: text(record[`${prefix}medal_color`]),
      })
    : null
  const honor = Array.isArray(honors) ? honors.filter((title) => text(title?.name) !== undefined) : undefined
  return { [game]: { medal, honor } }
}

/** Reads one row of a user's list of worn titles. Returns undefined if the record is something else. */
function medalRow(record: Fields): PersonSeen['medals'] {
  const { game, slot, medal_id: id } = record
  if (typeof game !== 'string' || typeof slot !== 'number' || !isId(id)) return undefined
  const medal = fullTitle({
    id,
    name: text(record.name) ?? '',
    icon_url: text(record.icon_url),
    rarity: text(record.rarity),
    color: text(record.color),
  })
  return { [game]: slot === 0 ? { medal, honor: [] } : { medal: null, honor: [medal] } }
}

function* peopleIn(record: Fields, game: string): Generator<PersonSeen> {
  for (const prefix of prefixes) {
    const id = record[`${prefix}user_id`]
    const nickname = text(record[`${prefix}nickname`])
    const avatar_url = text(record[`${prefix}avatar_url`])
    if (isId(id) && (nickname !== undefined || avatar_url !== undefined))
      yield { id, nickname, avatar_url, medals: wornMedals(record, prefix, game) }
  }
  const { id, user_id: userId, blocked_user_id: blockedId } = record
  const nickname = text(record.nickname)
  const avatar_url = text(record.avatar_url)
  if (nickname !== undefined && avatar_url !== undefined) {
    if (isId(blockedId)) yield { id: blockedId, nickname, avatar_url }
    else if (isId(id) && !('user_id' in record) && !('blocked_user_id' in record))
      yield { id, nickname, avatar_url, medals: wornMedals(record, '', game) }
  }
  if (!isId(userId)) return
  const medals = medalRow(record)
  if (medals) yield { id: userId, medals }
  if (Array.isArray(record.medal_displays)) yield { id: userId, medals: {}, medalsComplete: true }
}

function mergeSlot(before: SlotSeen | undefined, { medal, honor }: SlotSeen): SlotSeen {
  const known = before?.honor ?? []
  const isNew = (title: HonorMedal) => !known.some(({ id, name }) => id === title.id && name === title.name)
  return {
    medal: medal ?? before?.medal ?? null,
    honor: honor ? [...known, ...honor.filter(isNew)] : before?.honor,
  }
}

function mergePerson(before: PersonSeen | undefined, seen: PersonSeen): PersonSeen {
  if (!before) return seen
  const medals = { ...before.medals }
  for (const [game, slot] of Object.entries(seen.medals ?? {})) medals[game] = mergeSlot(medals[game], slot)
  return {
    id: seen.id,
    nickname: seen.nickname ?? before.nickname,
    avatar_url: seen.avatar_url ?? before.avatar_url,
    medals: before.medals || seen.medals ? medals : undefined,
    medalsComplete: before.medalsComplete || seen.medalsComplete,
  }
}

function clubIn({ id, name, slug, avatar_url, theme_color }: Fields): ClubSeen | undefined {
  if (!isId(id) || typeof name !== 'string' || typeof slug !== 'string') return undefined
  return { id, name, slug, avatar_url: text(avatar_url), theme_color: text(theme_color) }
}

/** Whether users wrote the content of this field. Names in it don't come from the server and must not be used. */
const isWrittenByPeople = (record: Fields, member: string) =>
  // The `payload` of a message comes from its sender. Only in the socket's replies does it come from the server.
  (member === 'payload' && record.type !== 'resp') || member === 'introduction_doc' || member === 'rules_doc'

/** Finds every user and every club that the server mentions in a reply, however deep. */
export function harvest(body: unknown): { people: PersonSeen[]; clubs: ClubSeen[] } {
  const people = new Map<number, PersonSeen>()
  const clubs = new Map<number, ClubSeen>()

  function walk(value: unknown, depth: number, outerGame: string): void {
    if (depth > MAX_DEPTH || typeof value !== 'object' || value === null) return
    if (Array.isArray(value)) return value.forEach((item) => walk(item, depth + 1, outerGame))
    const record = value as Fields
    const game = text(record.game) ?? outerGame
    for (const person of peopleIn(record, game))
      people.set(person.id, mergePerson(people.get(person.id), person))
    const club = clubIn(record)
    if (club) clubs.set(club.id, overlay(clubs.get(club.id), club))
    for (const [name, member] of Object.entries(record))
      if (!isWrittenByPeople(record, name)) walk(member, depth + 1, game)
  }
  walk(body, 0, '')
  return { people: [...people.values()], clubs: [...clubs.values()] }
}

/** Returns `base`, overwritten with the defined fields of `newer`. */
export function overlay<T extends object, N extends Partial<T>>(base: T | undefined, newer: N): T & N {
  const defined = Object.entries(newer).filter(([, value]) => value !== undefined)
  return { ...base, ...Object.fromEntries(defined) } as T & N
}
