import type { WebContents } from 'electron'
import type { PushTypes } from '../../bridge/channels'

let isAppPage = (_url: string) => true

/** Says which pages are the client's own; to be called before the first window opens. */
export const limitPushes = (rule: typeof isAppPage) => void (isAppPage = rule)

function shownAddress(page: WebContents): string {
  try {
    return page.mainFrame.url
  } catch {
    // The frame of a page that has crashed can't be asked.
    return ''
  }
}

/**
 * To one page, as long as it is one of the client's: a foreign one in the same window would find the bridge there.
 * Windows die at any time, so a push to a dead one is no error.
 */
export function push<Name extends keyof PushTypes>(
  to: WebContents | null | undefined,
  channel: Name,
  ...payload: PushTypes[Name] extends void ? [] : [PushTypes[Name]]
) {
  if (to && !to.isDestroyed() && isAppPage(shownAddress(to))) to.send(channel, ...payload)
}
