import type { FromPage } from './messages'

/** Reports the page's title after each change. The protocol would report it too late. */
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
