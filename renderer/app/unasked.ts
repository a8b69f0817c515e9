import type { RouteLocationRaw, Router } from 'vue-router'
import { paymentRunning } from '../membership'
import { isUserOccupied } from '../ui'
import { frameNotice } from './frame-notice'

/**
 * Takes the user to a page that nothing on their screen asked for. Who is in the middle of something there keeps it,
 * and is offered the way in these words.
 */
export function visitUnasked(router: Router, page: RouteLocationRaw, offer: string, label: string): void {
  const { path } = router.resolve(page)
  if (path === router.currentRoute.value.path) return
  const visit = () => void router.push(page).catch(() => {})

  function propose(text: string) {
    // The same words may have led elsewhere before.
    const outdated = frameNotice.notices.value.find((notice) => notice.text === text)
    if (outdated) frameNotice.dismiss(outdated.id)
    frameNotice.show(text, { tone: 'info', stays: true, about: path, action: { label, run } })
  }
  // A payment ends by its own buttons alone, and would go with this page.
  const run = () => (paymentRunning.value ? propose(`${offer}，请先完成或放弃支付`) : visit())

  if (isUserOccupied(document.querySelector('main'))) propose(offer)
  else visit()
}
