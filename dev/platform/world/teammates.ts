import { FIRST_USER } from './people'

export interface Link {
  latencyMs: number
  lossPct: number
  link: 'p2p' | 'relay'
}

/**
 * People whom the platform itself puts into rooms. They hold a fixed address in the virtual network,
 * so that the simulated net core can show the same people as the room's member list.
 */
export interface Teammate extends Link {
  userId: number
  virtualIp: string
  location: string
  isp: string
}

const places = ['上海', '成都', '广州', '武汉', '西安', '杭州', '沈阳']
const providers = ['电信', '联通', '移动']

export const teammates: readonly Teammate[] = Array.from({ length: 19 }, (_, index) => ({
  userId: FIRST_USER + 6 + index,
  virtualIp: `10.126.126.${101 + index}`,
  latencyMs: 14 + ((index * 23) % 70),
  lossPct: index % 7 === 3 ? 2 : 0,
  link: index % 4 === 2 ? 'relay' : 'p2p',
  location: places[index % places.length] ?? '',
  isp: providers[index % providers.length] ?? '',
}))

/** What a simulated net core shows as one peer. */
export interface NetworkPeer extends Link {
  virtualIp: string
  nickname: string
}

export const teammateOf = (userId: number) => teammates.find((teammate) => teammate.userId === userId)
