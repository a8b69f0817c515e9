import type { WebContents } from 'electron'
import type { PushTypes } from '../../bridge/channels'

function shownAddress(page: WebContents): string {
  try {
    return page.mainFrame.url
  } catch {
    // The frame of a page that has crashed can't be asked.
    return ''
  }
}

export type Push = ReturnType<typeof createPush>

export const createPush = (isAppPage: (url: string) => boolean) =>
  /**
   * To one page, as long as it is one of the client's: a foreign one in the same window would find the bridge there.
   * Windows die at any time, so a push to a dead one is no error.
   */
  function push<Name extends keyof PushTypes>(
    to: WebContents | null | undefined,
    channel: Name,
    ...payload: PushTypes[Name] extends void ? [] : [PushTypes[Name]]
  ) {
    if (to && !to.isDestroyed() && isAppPage(shownAddress(to))) to.send(channel, ...payload)
  }
