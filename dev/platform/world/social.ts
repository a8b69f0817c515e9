import type { SocialPreferences } from '@vostrala/api/records/social'
import type { Clock } from './clock'
import { HOUR } from './clock'
import { FIRST_USER } from './people'

interface FriendLink {
  remark: string
  group_name: string | null
}

export interface FriendRequest {
  id: number
  from: number
  to: number
  message: string
  source: string
  created_at: string
}

export const defaultPreferences: SocialPreferences = {
  friend_request_policy: 'anyone',
  presence_visible: true,
  notifications_enabled: true,
  message_preview: true,
}

export function seedSocial(clock: Clock) {
  /** By owner, then by friend. */
  const friends = new Map<number, Map<number, FriendLink>>()
  const befriend = (one: number, other: number, remark = '', group: string | null = null) => {
    const link = (from: number, to: number, value: FriendLink) =>
      friends.set(from, (friends.get(from) ?? new Map<number, FriendLink>()).set(to, value))
    link(FIRST_USER + one, FIRST_USER + other, { remark, group_name: group })
    link(FIRST_USER + other, FIRST_USER + one, { remark: '', group_name: null })
  }
  befriend(0, 1, '', '固定队')
  befriend(0, 7, '阿橘', '固定队')
  befriend(0, 9)
  befriend(0, 12, '小熊（补刀王）', '周末档')
  befriend(0, 17)
  befriend(0, 20)
  befriend(1, 7)
  befriend(1, 11)
  befriend(3, 9)

  const request = (id: number, from: number, to: number, message: string): FriendRequest => ({
    id,
    from: FIRST_USER + from,
    to: FIRST_USER + to,
    message,
    source: 'room',
    created_at: clock.iso(-3 * HOUR),
  })
  return {
    friends,
    requests: [
      request(6001, 10, 0, '刚才同一车的芝士排骨，加个好友下次一起'),
      request(6002, 18, 0, ''),
      request(6003, 0, 24, '修路吗？'),
    ],
    /** By owner: the blocked user with the reason. */
    blocks: new Map<number, Map<number, string>>([[FIRST_USER, new Map([[FIRST_USER + 19, '开局就退']])]]),
    preferences: new Map<number, SocialPreferences>(),
  }
}
