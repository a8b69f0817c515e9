import type { RouteLocationRaw, Router } from 'vue-router'
import type { DeepLink } from '../../bridge'
import { bridge } from '../core/bridge'
import { turnToPage } from '../navigation'
import { visitUnasked } from './unasked'

/** Opens the page with the result of what the user did in another program. It replaces what is open, even a chat. */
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
    // There is no page to open. The window has already come to the front.
  }
}

/** Opens the pages of links that users follow in other programs. Returns a function that ends this. */
export function bindDeepLinks(router: Router): () => void {
  let bound = true
  const follow = (link: DeepLink | null) => {
    if (bound && link) openLink(router, link)
  }
  // Subscribed before `take`, because the main process pushes new links as soon as it has received that request.
  const unsubscribe = bridge().deeplink.onOpen(follow)
  bridge()
    .deeplink.take()
    .then(follow, () => {})
  return () => {
    bound = false
    unsubscribe()
  }
}
