import type { Shell, WebContents } from 'electron'
import type { RuntimeProfile } from '../runtime/profile'
import { isAllowedExternalUrl, isAppPageUrl } from '../runtime/url-policy'

/** The window shows the client's own pages and nothing else; other addresses open in the system's browser. */
export function guardNavigation(
  contents: WebContents,
  shell: Pick<Shell, 'openExternal'>,
  profile: () => RuntimeProfile,
) {
  const openOutside = (url: string) => {
    // An `otpauth:` link brings a new key to the user's authenticator app, so it may be opened, too.
    if (!url.startsWith('otpauth://totp/') && !isAllowedExternalUrl(url)) return
    shell.openExternal(url).catch((error: unknown) => console.warn('[client] 外部链接打不开', error))
  }

  contents.setWindowOpenHandler(({ url }) => {
    openOutside(url)
    return { action: 'deny' }
  })

  const keepInside = (event: { url: string; isMainFrame: boolean; preventDefault: () => void }) => {
    if (!event.isMainFrame || isAppPageUrl(profile(), event.url)) return
    event.preventDefault()
    openOutside(event.url)
  }
  contents.on('will-navigate', keepInside)
  contents.on('will-redirect', keepInside)
}
