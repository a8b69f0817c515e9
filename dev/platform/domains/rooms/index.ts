import type { MediaServer } from '../../../media'
import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import type { Chat } from '../chat/service'
import { cloudRoutes } from './cloud'
import { keepCompany } from './company'
import { createEntry } from './entry'
import { roomListRoutes } from './lists'
import { luckyBagRoutes } from './lucky-bags'
import { roomMediaRoutes } from './media'
import { roomNetworkRoutes } from './network'
import { createRoomPushes } from './pushes'
import { roomSettingRoutes } from './settings'
import { createTeammates } from './teammates'
import { createVoice } from './voice'

export function roomRoutes(world: World, api: Routes, chat: Chat, media: MediaServer) {
  const pushes = createRoomPushes(world)
  const voice = createVoice(world, api, pushes, media)
  const entry = createEntry(world, api, chat, pushes, voice.followHost)
  const teammates = createTeammates({ world, api, entry, voice, media })
  const company = keepCompany(world, teammates)
  roomListRoutes(world, api, pushes)
  roomSettingRoutes(world, api, chat, pushes, company.invited)
  roomMediaRoutes(world, api, media)
  luckyBagRoutes(world, api)
  cloudRoutes(world, api, pushes)
  return {
    entry,
    voice,
    teammates,
    network: roomNetworkRoutes(world, api, pushes),
  }
}
