import type { WebContents } from 'electron'
import type { PushTypes } from '../../bridge/channels'

/** To one page. Windows die at any time, so a push to a dead one is no error. */
export function push<Name extends keyof PushTypes>(
  to: WebContents | null | undefined,
  channel: Name,
  ...payload: PushTypes[Name] extends void ? [] : [PushTypes[Name]]
) {
  if (to && !to.isDestroyed()) to.send(channel, ...payload)
}
