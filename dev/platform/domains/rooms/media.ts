import type { LuckyBagClaimResult, LuckyBagStatus } from '@vostrala/api/records/rooms'
import type { MatchMediaStart, MatchMediaStatus, RoomMediaAvailability } from '@vostrala/api/records/voice'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import { SECOND } from '../../world/clock'
import { findRoom, seatedRoom } from './lookup'
import { mediaToken, mediaUrl } from './voice'

/** How long the recorder takes from the first picture to a running recording. */
const START_UP = 4 * SECOND

/** Recordings of matches, and the lucky bags that clubs hand out in rooms. */
export function roomMediaRoutes(world: World, api: Routes) {
  const publishers = new Map<number, { startedAt: number; stopped: boolean }>()
  const claims = new Map<string, LuckyBagStatus['claim']>()

  api.signedIn('GET /rooms/{id}/media', (call): RoomMediaAvailability => {
    const room = findRoom(world, call.id())
    const match = world.matches.find((entry) => entry.id === room.match_id && entry.status !== 'finished')
    return { available: !!match, match_id: match?.id }
  })

  api.signedIn('POST /matches/{id}/media/start', (call, user): MatchMediaStart => {
    if (!world.matches.some((match) => match.id === call.id())) refuse(404, 'match_not_found', '比赛不存在')
    const publisher_id = world.nextId()
    publishers.set(publisher_id, { startedAt: world.clock.now(), stopped: false })
    const grant = { url: mediaUrl(call), token: mediaToken(world, user, `match-${call.id()}`, true) }
    return { publisher_id, grant }
  })

  const publisher = (id: number) => publishers.get(id) ?? refuse(404, 'publisher_not_found', '录像已结束')

  api.signedIn('GET /media/publishers/{id}/status', (call): MatchMediaStatus => {
    const { startedAt, stopped } = publisher(call.id())
    const recording = world.clock.now() - startedAt > START_UP
    return { recording_status: stopped ? 'ready' : recording ? 'recording' : 'starting' }
  })

  api.signedIn('POST /media/publishers/{id}/stop', (call) => {
    publisher(call.id()).stopped = true
    return {}
  })

  api.signedIn('GET /rooms/{id}/lucky-bags/{distributionID}', (call, user): LuckyBagStatus => {
    const claim = claims.get(`${user.id}/${call.param('distributionID')}`)
    return { claimed: !!claim, can_claim: !claim, reason: '', claim }
  })

  api.signedIn('POST /rooms/{id}/lucky-bags/{distributionID}/claim', (call, user): LuckyBagClaimResult => {
    seatedRoom(world, call.id(), user)
    const key = `${user.id}/${call.param('distributionID')}`
    if (claims.has(key)) refuse(400, 'already_claimed', '你已经领过这个福袋了')
    // The same people win at every start, so that both outcomes can be shown.
    const won = user.id % 2 === 1
    const prize = {
      kind: 'ticket' as const,
      name: '平台日卡',
      quantity: 1,
      validity_days: 30,
      description: '',
    }
    claims.set(key, won ? { won, prize } : { won })
    return won ? { won, prize } : { won, miss_text: '差一点点，下次一定' }
  })
}
