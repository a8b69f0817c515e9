import { site } from '@vostrala/site'
import type { Clock } from './clock'
import { DAY } from './clock'
import { FIRST_USER } from './people'

export interface CloudHost {
  id: number
  owner_user_id: number
  /** The code of the game. Only rooms of this game can use the host. */
  game: string
  status: 'creating' | 'ready' | 'failed'
  game_title: string
  game_icon_url: string
  created_at: string
  failure_reason: string
  lan_ip: string
  game_port: number
}

/** A picture on the partner's asset host, which gives pictures only to the partner's own pages. */
export const partnerPicture = (name: string) => `https://${site.cloudAssetHost}/assets/${name}.svg`

export function seedCloudHosts(clock: Clock): CloudHost[] {
  const host = (id: number, owner: number, title: string): CloudHost => ({
    id,
    owner_user_id: FIRST_USER + owner,
    game: '方块纪元',
    status: 'ready',
    game_title: title,
    game_icon_url: partnerPicture('blocks'),
    created_at: clock.iso(-3 * DAY),
    failure_reason: '',
    lan_ip: `10.126.126.${(id % 50) + 2}`,
    game_port: 25_565,
  })
  return [host(3001, 6, '方块纪元生存服'), host(3002, 0, '方块纪元创造服')]
}
