import type { Routes } from '../../http/routes'
import type { World } from '../../world'
import type { Chat } from '../chat/service'
import { cloudRoutes } from './cloud'
import { createEntry } from './entry'
import { roomListRoutes } from './lists'
import { roomMediaRoutes } from './media'
import { roomNetworkRoutes } from './network'
import { createRoomPushes } from './pushes'
import { roomSettingRoutes } from './settings'
import { createVoice } from './voice'

export function roomRoutes(world: World, api: Routes, chat: Chat) {
  const pushes = createRoomPushes(world)
  roomListRoutes(world, api, pushes)
  roomSettingRoutes(world, api, chat, pushes)
  roomMediaRoutes(world, api)
  cloudRoutes(world, api, pushes)
  return {
    entry: createEntry(world, api, chat, pushes),
    voice: createVoice(world, api, pushes),
    network: roomNetworkRoutes(world, api, pushes),
  }
}
