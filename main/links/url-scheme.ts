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
  // A development run is the bare shell, which has to be told what to start. Its first argument may be a switch.
  if (run.isDefaultApp) app.setAsDefaultProtocolClient(SCHEME, run.execPath, [app.getAppPath()])
  else app.setAsDefaultProtocolClient(SCHEME)
}
