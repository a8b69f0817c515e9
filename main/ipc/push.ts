import type { WebContents } from 'electron'
import type { PushTypes } from '../../bridge/channels'

function shownAddress(page: WebContents): string {
  try {
    return page.mainFrame.url
  } catch {
    // The frame of a crashed page can't be read.
    return ''
  }
}

export type Push = ReturnType<typeof createPush>

export const createPush = (isAppPage: (url: string) => boolean) =>
  /**
   * Sends a message to a page, but only if the page is one of the client's. A foreign page in the same window would
   * also have the bridge and could listen. A destroyed page is no error, because a window can close at any time.
   */
  function push<Name extends keyof PushTypes>(
    to: WebContents | null | undefined,
    channel: Name,
    ...payload: PushTypes[Name] extends void ? [] : [PushTypes[Name]]
  ) {
    if (to && !to.isDestroyed() && isAppPage(shownAddress(to))) to.send(channel, ...payload)
  }
