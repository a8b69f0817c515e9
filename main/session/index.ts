import { site } from '@vostrala/site'
import type { Session } from 'electron'
import { isAppPageUrl } from '../runtime/url-policy'
import { createPermissionRules, type PermissionDeps } from './permissions'
import { buildContentSecurityPolicy, imageCacheControl, withContentSecurityPolicy } from './response-headers'

interface Deps extends PermissionDeps {
  session: Pick<Session, 'webRequest' | 'setPermissionRequestHandler' | 'setPermissionCheckHandler'>
}

/** Rules for the session of the client's own pages. They have to stand before the first window opens. */
export function installSessionHooks({ session, ...deps }: Deps) {
  // The partner serves its pictures only to pages that seem to come from its panel.
  const pictures = { urls: [`https://${site.cloudAssetHost}/assets/*`] }
  session.webRequest.onBeforeSendHeaders(pictures, ({ method, requestHeaders }, answer) => {
    const referer = { Referer: `https://${site.cloudPanelHost}/` }
    answer(method === 'GET' ? { requestHeaders: { ...requestHeaders, ...referer } } : {})
  })

  session.webRequest.onHeadersReceived(({ url, responseHeaders = {} }, answer) => {
    const profile = deps.profile()
    const headers = isAppPageUrl(profile, url)
      ? withContentSecurityPolicy(responseHeaders, buildContentSecurityPolicy(profile.kind, site))
      : responseHeaders
    answer({ responseHeaders: { ...headers, ...imageCacheControl(headers) } })
  })

  const permissions = createPermissionRules(deps)
  session.setPermissionRequestHandler(permissions.request)
  session.setPermissionCheckHandler(permissions.check)
}
