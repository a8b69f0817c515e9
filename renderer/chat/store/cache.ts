import { bridge } from '../../core/bridge'
import { cloneJson } from '../../core/request'
import { signedInUserId, type ChatCacheAdapter } from './state'

export const bridgeChatCache: ChatCacheAdapter = {
  async load() {
    const userId = signedInUserId()
    if (userId === null) return null
    return bridge()
      .chatCache.get(userId)
      .catch(() => null)
  },
  save(cache) {
    const userId = signedInUserId()
    if (userId === null) return
    bridge()
      .chatCache.set(userId, cloneJson(cache))
      .catch(() => {})
  },
}
