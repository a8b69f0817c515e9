import type { LuckyBagClaimResult, LuckyBagStatus } from '@vostrala/api/records/rooms'
import { refuse } from '../../http/refusal'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import { seatedRoom } from './lookup'

/** The lucky bags that clubs hand out in rooms. */
export function luckyBagRoutes(world: World, api: Routes) {
  const claims = new Map<string, LuckyBagStatus['claim']>()

  api.signedIn('GET /rooms/{id}/lucky-bags/{distributionID}', (call, user): LuckyBagStatus => {
    const claim = claims.get(`${user.id}/${call.param('distributionID')}`)
    return { claimed: !!claim, can_claim: !claim, reason: '', claim }
  })

  api.signedIn('POST /rooms/{id}/lucky-bags/{distributionID}/claim', (call, user): LuckyBagClaimResult => {
    seatedRoom(world, call.id(), user)
    const key = `${user.id}/${call.param('distributionID')}`
    if (claims.has(key)) refuse(400, 'already_claimed', '你已经领过这个福袋了')
    // The user's id decides, so that it is known who wins and who doesn't, and both outcomes can be shown.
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
