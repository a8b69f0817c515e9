import type { RouteLocationRaw, Router } from 'vue-router'
import { useSession } from '../core/session'
import { paymentEnded, paymentRunning } from '../membership'
import { isPageCovered, turnToPage } from '../navigation'
import { frameNotice, isUserOccupied } from '../ui'

const isInSight = (router: Router, path: string) =>
  path === router.currentRoute.value.path && !isPageCovered()

/** Words in a field would go with the page, wherever the cursor is now. What is searched for is remembered. */
const holdsWords = (part: Element) =>
  [...part.querySelectorAll<HTMLInputElement>(':is(input:not([type="search"]), textarea):read-write')].some(
    ({ value }) => value.trim(),
  )

/** Offers the way to a page in these words, wherever the user is. */
export function offerPage(router: Router, page: RouteLocationRaw, offer: string, label: string): void {
  const { path } = router.resolve(page)
  if (isInSight(router, path)) return

  function propose(text: string) {
    // The same words may have led elsewhere before.
    const outdated = frameNotice.notices.value.find((notice) => notice.text === text)
    if (outdated) frameNotice.dismiss(outdated.id)
    frameNotice.show(text, { tone: 'info', stays: true, about: path, action: { label, run } })
  }
  async function run() {
    // A dialog goes with its page, and what is written there with it.
    const texts = [...document.querySelectorAll<HTMLTextAreaElement>('dialog textarea')]
    if (texts.some(({ value }) => value.trim())) return propose(`${offer}，请先完成正在填写的内容`)
    turnToPage()
    if (!paymentRunning.value) return void router.push(page).catch(() => {})
    // A payment ends by its own buttons alone, and would go with this page.
    propose(`${offer}，请先完成或放弃支付`)
    await paymentEnded()
    const isOpen = frameNotice.notices.value.some(({ about }) => about === path)
    if (isOpen) propose(offer)
  }
  propose(offer)
}

/**
 * Takes the user to a page that nothing on their screen asked for. Who is in the middle of something there keeps it,
 * and is offered the way.
 */
export function visitUnasked(router: Router, page: RouteLocationRaw, offer: string, label: string): void {
  if (isInSight(router, router.resolve(page).path)) return
  const main = document.querySelector('main')
  // A chat beside the page stays open, whatever is written there.
  const affected = isPageCovered() ? null : main
  const isBusy = isUserOccupied(affected) || (main && holdsWords(main))
  // The sign-in page keeps what is filled in, and only learns where to lead on.
  if (isBusy && useSession().currentUser.value) return offerPage(router, page, offer, label)
  turnToPage()
  void router.push(page).catch(() => {})
}
