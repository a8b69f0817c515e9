import type { RouteLocationRaw, Router } from 'vue-router'
import { useSession } from '../core/session'
import { paymentEnded, paymentRunning } from '../membership'
import { isPageCovered, turnToPage } from '../navigation'
import { frameNotice, isUserOccupied } from '../ui'

const isInSight = (router: Router, path: string) =>
  path === router.currentRoute.value.path && !isPageCovered()

/** Returns whether a field holds text that would be lost with the page. The text of search fields is remembered. */
const holdsWords = (part: Element) =>
  [...part.querySelectorAll<HTMLInputElement>(':is(input:not([type="search"]), textarea):read-write')].some(
    ({ value }) => value.trim(),
  )

/** Shows a notice with a button that opens the page. Does nothing if the page is already in sight. */
export function offerPage(router: Router, page: RouteLocationRaw, offer: string, label: string): void {
  const { path } = router.resolve(page)
  if (isInSight(router, path)) return

  function propose(text: string) {
    // An older notice with the same text may lead to another page, so it is removed.
    const outdated = frameNotice.notices.value.find((notice) => notice.text === text)
    if (outdated) frameNotice.dismiss(outdated.id)
    frameNotice.show(text, { tone: 'info', stays: true, about: path, action: { label, run } })
  }
  async function run() {
    // Leaving the page would close its dialogs, and text written in them would be lost.
    const texts = [...document.querySelectorAll<HTMLTextAreaElement>('dialog textarea')]
    if (texts.some(({ value }) => value.trim())) return propose(`${offer}，请先完成正在填写的内容`)
    turnToPage()
    if (!paymentRunning.value) return void router.push(page).catch(() => {})
    // A payment may only be ended by its own buttons, but leaving this page would end it.
    propose(`${offer}，请先完成或放弃支付`)
    await paymentEnded()
    const isOpen = frameNotice.notices.value.some(({ about }) => about === path)
    if (isOpen) propose(offer)
  }
  propose(offer)
}

/**
 * Opens a page for a reason outside the window, such as a link or a push. If the user is in the middle of something on
 * the present page, the new page is only offered.
 */
export function visitUnasked(router: Router, page: RouteLocationRaw, offer: string, label: string): void {
  if (isInSight(router, router.resolve(page).path)) return
  const main = document.querySelector('main')
  // A chat beside the page stays open with its text, so writing there doesn't count.
  const affected = isPageCovered() ? null : main
  const isBusy = isUserOccupied(affected) || (main && holdsWords(main))
  // Without a user, this is the sign-in page. It keeps its input, and only learns which page to open after the sign-in.
  if (isBusy && useSession().currentUser.value) return offerPage(router, page, offer, label)
  turnToPage()
  void router.push(page).catch(() => {})
}
