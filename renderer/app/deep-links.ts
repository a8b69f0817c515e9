import type { RouteLocationRaw, Router } from 'vue-router'
import type { DeepLink } from '../../bridge'
import { bridge } from '../core/bridge'

function pageOf(link: DeepLink): RouteLocationRaw | null {
  switch (link.kind) {
    case 'room':
      return { name: 'join', params: { code: link.roomCode } }
    case 'event':
      return { name: 'event-detail', params: { slug: link.slug } }
    case 'realname':
      return { name: 'realname-result' }
    case 'payment':
      return { name: 'payment-result', params: { orderNo: link.orderNo } }
    case 'open':
      // The window has come forward, and that is all.
      return null
  }
}

/** Follows the links that bring users from outside into the client; returns what ends that. */
export function bindDeepLinks(router: Router): () => void {
  let bound = true
  const follow = (link: DeepLink | null) => {
    const page = bound && link && pageOf(link)
    if (page) void router.push(page)
  }
  // Before the request: from its arrival on the main process pushes what comes.
  const unsubscribe = bridge().deeplink.onOpen(follow)
  bridge()
    .deeplink.take()
    .then(follow, () => {})
  return () => {
    bound = false
    unsubscribe()
  }
}
