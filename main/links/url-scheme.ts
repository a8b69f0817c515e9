import path from 'node:path'
import type { App } from 'electron'

const SCHEME = 'vostrala'

/** Makes this client the one that opens `vostrala:` links, unless the system already knows one. */
export function registerUrlSchemeClient(
  app: Pick<App, 'getApplicationNameForProtocol' | 'setAsDefaultProtocolClient'>,
  run: { isDefaultApp: boolean; execPath: string; argv: string[] },
) {
  try {
    if (app.getApplicationNameForProtocol(`${SCHEME}://`)) return
  } catch {
    return
  }
  const script = run.argv[1]
  // A development run is the bare shell, which has to be told what to start.
  if (run.isDefaultApp && script) {
    app.setAsDefaultProtocolClient(SCHEME, run.execPath, [path.resolve(script)])
  } else app.setAsDefaultProtocolClient(SCHEME)
}
