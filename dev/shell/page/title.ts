import type { FromPage } from './messages'

/** The protocol tells of a new title too late, so the page's head is watched. */
export function watchTitle(post: (message: FromPage) => void) {
  let last = ''
  const look = () => {
    if (document.title === last) return
    last = document.title
    post({ type: 'title', title: last })
  }
  const watchHead = () => {
    if (!document.head) return
    early.disconnect()
    look()
    new MutationObserver(look).observe(document.head, { childList: true, subtree: true, characterData: true })
  }
  const early = new MutationObserver(watchHead)
  early.observe(document, { childList: true, subtree: true })
}
