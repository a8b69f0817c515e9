import type { BrowserWindow, MediaAccessPermissionRequest, Session, WebContents } from 'electron'
import type { RuntimeProfile } from '../runtime/profile'
import { isTrustedAppPage } from '../runtime/url-policy'

type RequestHandler = NonNullable<Parameters<Session['setPermissionRequestHandler']>[0]>
type CheckHandler = NonNullable<Parameters<Session['setPermissionCheckHandler']>[0]>

export interface PermissionDeps {
  profile: () => RuntimeProfile
  mainWindow: () => BrowserWindow | null
  /** Whether the user has just chosen a window or screen to record. */
  isMatchCaptureArmed: () => boolean
}

/** Allows notifications, the microphone and a chosen screen to the main window's own page, and nothing else. */
export function createPermissionRules({ profile, mainWindow, isMatchCaptureArmed }: PermissionDeps) {
  const isMainPage = (contents: WebContents | null, { isMainFrame }: { isMainFrame: boolean }) =>
    isMainFrame && contents !== null && contents === mainWindow()?.webContents

  function allowsCapture() {
    const isArmed = isMatchCaptureArmed()
    if (!isArmed) console.warn('[match-capture] 拒绝 display-capture：未选好采集来源')
    return isArmed
  }

  function allowsMedia(types: ('audio' | 'video')[] | undefined) {
    if (!types) return false
    if (types.length > 0 && types.every((type) => type === 'audio')) return true
    const isArmed = isMatchCaptureArmed()
    // To record a screen, the page asks for the type "video" or for no type at all.
    if (isArmed && (types.length === 0 || types.includes('video'))) return true
    if (types.length > 0) console.warn(`[match-capture] 拒绝媒体权限：${types.join(',')} armed=${isArmed}`)
    return false
  }

  const request: RequestHandler = (contents, permission, answer, details) => {
    if (!isMainPage(contents, details)) return answer(false)
    if (permission === 'notifications') return answer(isTrustedAppPage(profile(), contents.getURL()))
    if (permission === 'display-capture') return answer(allowsCapture())
    answer(permission === 'media' && allowsMedia((details as MediaAccessPermissionRequest).mediaTypes))
  }

  const check: CheckHandler = (contents, permission, _origin, details) => {
    if (!contents || !isMainPage(contents, details)) return false
    if (permission === 'notifications') return isTrustedAppPage(profile(), contents.getURL())
    if (permission === 'media' && details.mediaType === 'audio') return true
    const isCapture =
      permission === 'display-capture' || (permission === 'media' && details.mediaType === 'video')
    return isCapture && isMatchCaptureArmed()
  }

  return { request, check }
}
