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
  // In development, the program is the bare shell and needs the client's folder, which `argv[1]` doesn't always hold.
  if (run.isDefaultApp) app.setAsDefaultProtocolClient(SCHEME, run.execPath, [app.getAppPath()])
  else app.setAsDefaultProtocolClient(SCHEME)
}
