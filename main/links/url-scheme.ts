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
  // In development, the program is the bare shell and needs the client's folder. `argv[1]` may be a switch instead.
  if (run.isDefaultApp) app.setAsDefaultProtocolClient(SCHEME, run.execPath, [app.getAppPath()])
  else app.setAsDefaultProtocolClient(SCHEME)
}
