import type { RouteLocationRaw, Router } from 'vue-router'
import type { DeepLink } from '../../bridge'
import { bridge } from '../core/bridge'
import { turnToPage } from '../navigation'
import { visitUnasked } from './unasked'

/** The user has been elsewhere for this page: it ends what is open here, also a chat that covers the page. */
function comeBack(router: Router, page: RouteLocationRaw): void {
  turnToPage()
  void router.push(page)
}

function openLink(router: Router, link: DeepLink): void {
  switch (link.kind) {
    case 'room': {
      const page = { name: 'join', params: { code: link.roomCode } }
      return visitUnasked(router, page, `你刚打开了房间 ${link.roomCode} 的链接`, '去看看')
    }
    case 'event': {
      const page = { name: 'event-detail', params: { slug: link.slug } }
      return visitUnasked(router, page, '你刚打开了一个活动的链接', '去看看')
    }
    case 'realname':
      return comeBack(router, { name: 'realname-result' })
    case 'payment':
      return comeBack(router, { name: 'payment-result', params: { orderNo: link.orderNo } })
    case 'open':
    // The window has come forward, and that is all.
  }
}

/** Follows the links that bring users from outside into the client; returns what ends that. */
export function bindDeepLinks(router: Router): () => void {
  let bound = true
  const follow = (link: DeepLink | null) => {
    if (bound && link) openLink(router, link)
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
