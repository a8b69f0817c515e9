import type { MediaAccessPermissionRequest } from 'electron'
import type { WebFrameMain } from './frames'
import type { Questions } from './page/messages'
import type { DisplayMediaHandler, PermissionCheckHandler, PermissionRequestHandler } from './session'

type Answers = { [Q in keyof Questions]: (frame: WebFrameMain, ...args: Parameters<Questions[Q]>) => unknown }

// The page's name for a device, and the shell's name and type for it.
const shellNames: Record<string, [string, ('audio' | 'video')?]> = {
  microphone: ['media', 'audio'],
  camera: ['media', 'video'],
}

/** The answers to a page's questions. Without a handler, the shell grants everything except screen capture. */
export const answers: Answers = {
  permission(frame, name, mediaTypes) {
    const handler = frame.contents.session.permissionRequest
    if (!handler) return true
    const details: MediaAccessPermissionRequest = {
      isMainFrame: frame.parent === null,
      requestingUrl: frame.url,
      securityOrigin: frame.origin,
      ...(mediaTypes && { mediaTypes }),
    }
    const [contents, permission] = [frame.contents, name] as unknown as Parameters<PermissionRequestHandler>
    return new Promise<boolean>((resolve) => handler(contents, permission, resolve, details))
  },

  permissionState(frame, name) {
    const handler = frame.contents.session.permissionCheck
    if (!handler) return true
    const [permission, mediaType] = shellNames[name] ?? [name]
    const details = {
      isMainFrame: frame.parent === null,
      requestingUrl: frame.url,
      ...(mediaType && { mediaType }),
    }
    const [contents, asked] = [frame.contents, permission] as unknown as Parameters<PermissionCheckHandler>
    return handler(contents, asked, frame.origin, details)
  },

  displayMedia(frame, { video, audio }) {
    const handler = frame.contents.session.displayMedia
    if (!handler) return null
    const request = {
      frame,
      securityOrigin: frame.origin,
      videoRequested: video,
      audioRequested: audio,
      userGesture: true,
    } as unknown as Parameters<DisplayMediaHandler>[0]
    return new Promise((resolve) =>
      handler(request, (streams) => {
        resolve(streams?.video ? { audio: Boolean(streams.audio) } : null)
        // A handler must refuse with null. For any other answer without a video, it gets this error.
        if (streams !== null && video && !streams.video)
          throw new TypeError('Video was requested, but no video stream was provided')
      }),
    )
  },
}
