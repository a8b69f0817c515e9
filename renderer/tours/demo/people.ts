import type { CurrentUser } from '@vostrala/api/records/session'
import type { TeachingPerson } from '../../teaching'
import { avatars } from './pictures'

interface DemoPerson extends TeachingPerson {
  passport_id: string
}

/** Ids of the demo world are negative: the server has none of them, and no cache can mix them up with real ones. */
export const SELF = -1
export const ORANGE = -2
export const WOOD = -3

const people: readonly DemoPerson[] = [
  { id: SELF, nickname: '我', avatar_url: avatars.self, passport_id: '8001001' },
  { id: ORANGE, nickname: '小橘', avatar_url: avatars.orange, passport_id: '8001002' },
  { id: WOOD, nickname: '木木', avatar_url: avatars.wood, passport_id: '8001003' },
]

export const demoPerson = (userId: number): DemoPerson | undefined => people.find(({ id }) => id === userId)
export const demoName = (userId: number): string => demoPerson(userId)?.nickname ?? '队友'

export const demoAccount = (): CurrentUser => ({
  ...demoPerson(SELF)!,
  phone: '',
  email: null,
  has_password: true,
  realname_verified: true,
  is_guest: false,
  phone_bound: true,
  created_at: '2026-01-01',
})
