import { site } from '@vostrala/site'
import type { Session } from 'electron'
import { isAppFileUrl, isAppPageUrl } from '../runtime/url-policy'
import { createPermissionRules, type PermissionDeps } from './permissions'
import {
  buildContentSecurityPolicy,
  imageCacheControl,
  withContentSecurityPolicy,
  withPlainHeaders,
} from './response-headers'

export { pinUserAgent } from './user-agent'

interface Deps extends PermissionDeps {
  session: Pick<Session, 'webRequest' | 'setPermissionRequestHandler' | 'setPermissionCheckHandler'>
}

/** Sets the rules for the session of the client's own pages. Must be called before the first window opens. */
export function installSessionHooks({ session, ...deps }: Deps) {
  // Pages may only load the client's own files. The policy's 'self' would allow every file, even on another machine, to
  // which Windows would send the user's login. `net.fetch` is limited too, so the main process uses `node:fs`.
  session.webRequest.onBeforeRequest({ urls: ['file://*/*'] }, ({ url }, answer) =>
    answer({ cancel: !isAppFileUrl(url) }),
  )

  // The cloud partner serves its pictures only to pages that seem to come from its panel.
  const pictures = { urls: [`https://${site.cloudAssetHost}/assets/*`] }
  session.webRequest.onBeforeSendHeaders(pictures, ({ method, requestHeaders }, answer) => {
    const referer = { Referer: `https://${site.cloudPanelHost}/` }
    answer(method === 'GET' ? { requestHeaders: { ...requestHeaders, ...referer } } : {})
  })

  session.webRequest.onHeadersReceived(({ url, responseHeaders = {} }, answer) => {
    const profile = deps.profile()
    const plain = withPlainHeaders(responseHeaders)
    const headers =
      url.startsWith('file:') || isAppPageUrl(profile, url)
        ? withContentSecurityPolicy(plain, buildContentSecurityPolicy(profile.kind, site))
        : plain
    answer({ responseHeaders: { ...headers, ...imageCacheControl(headers) } })
  })

  const permissions = createPermissionRules(deps)
  session.setPermissionRequestHandler(permissions.request)
  session.setPermissionCheckHandler(permissions.check)
}
