import type { App } from 'electron'

/**
 * The shell writes the application's current name into the User-Agent of every session, and servers may refuse a
 * header with Chinese in it. To be called while the client still goes by its Latin name.
 */
export function pinUserAgent(app: Pick<App, 'userAgentFallback' | 'getName'>) {
  app.userAgentFallback = app.userAgentFallback.replace(/[^ -~]+/g, app.getName())
}
