import type { App } from 'electron'

const SCHEME = 'vostrala'

/** Makes this client the one that opens `vostrala:` links, unless the system already knows one. */
export function registerUrlSchemeClient(
  app: Pick<App, 'getAppPath' | 'getApplicationNameForProtocol' | 'setAsDefaultProtocolClient'>,
  run: { isDefaultApp: boolean; execPath: string },
) {
  try {
    if (app.getApplicationNameForProtocol(`${SCHEME}://`)) return
  } catch {
    return
  }
  // In development, the bare shell opens the link, so it is given the client's folder. `argv[1]` may not hold it.
  if (run.isDefaultApp) app.setAsDefaultProtocolClient(SCHEME, run.execPath, [app.getAppPath()])
  else app.setAsDefaultProtocolClient(SCHEME)
}
