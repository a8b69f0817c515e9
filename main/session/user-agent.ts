import type { App } from 'electron'

/**
 * Keeps the client's Latin name in the User-Agent of every session. The shell would write the Chinese name, which the
 * client takes later, and servers may refuse such a header. Must be called before the name changes.
 */
export function pinUserAgent(app: Pick<App, 'userAgentFallback' | 'getName'>) {
  app.userAgentFallback = app.userAgentFallback.replace(/[^ -~]+/g, app.getName())
}
