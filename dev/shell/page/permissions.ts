import type { Questions } from './messages'

type Ask = <Q extends keyof Questions>(
  question: Q,
  ...args: Parameters<Questions[Q]>
) => Promise<ReturnType<Questions[Q]>>

const refused = () => new DOMException('Permission denied', 'NotAllowedError')

/**
 * Makes the page's calls ask the main process for permission first. The browser itself would grant everything, and the
 * protocol doesn't report what pages ask for.
 */
export function guardPermissions(ask: Ask) {
  if (typeof Notification !== 'undefined') {
    Notification.requestPermission = async (callback) => {
      const answer = (await ask('permission', 'notifications')) ? 'granted' : 'denied'
      callback?.(answer)
      return answer
    }
  }

  const { permissions, mediaDevices, clipboard } = navigator
  const query = permissions.query.bind(permissions)
  permissions.query = async (descriptor) => {
    const status = await query(descriptor)
    const granted = await ask('permissionState', descriptor.name)
    return Object.defineProperty(status, 'state', { value: granted ? 'granted' : 'denied' })
  }

  // Pages without a secure address have no clipboard and no media devices.
  if (!mediaDevices) return
  for (const name of ['write', 'writeText'] as const) {
    const write = clipboard[name].bind(clipboard) as (data: unknown) => Promise<void>
    clipboard[name] = async (data: unknown) => {
      if (!(await ask('permission', 'clipboard-sanitized-write'))) throw refused()
      return write(data)
    }
  }

  const getUserMedia = mediaDevices.getUserMedia.bind(mediaDevices)
  mediaDevices.getUserMedia = async (constraints) => {
    const media = (['audio', 'video'] as const).filter((kind) => constraints?.[kind])
    if (media.length > 0 && !(await ask('permission', 'media', media))) throw refused()
    return getUserMedia(constraints)
  }
  const getDisplayMedia = mediaDevices.getDisplayMedia.bind(mediaDevices)
  mediaDevices.getDisplayMedia = async (options = {}) => {
    const wanted = { video: options.video !== false, audio: Boolean(options.audio) }
    const granted = (await ask('permission', 'display-capture')) && (await ask('displayMedia', wanted))
    if (!granted) throw refused()
    return getDisplayMedia({ ...options, audio: granted.audio && options.audio })
  }
}
