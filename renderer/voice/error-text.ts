export const MICROPHONE_DENIED = 'microphone_denied'
export const NO_PERMISSION_TEXT = '没有麦克风权限，请在系统设置中允许访问'
export const NO_MICROPHONE_TEXT = '没有检测到麦克风，请连接麦克风或耳机后重试'
export const NOT_PUBLISHED_TEXT = '麦克风未成功发布，请等待语音连接恢复后重试'
export const MUTED_BY_HOST_TEXT = '房主已将你静音'
export const CLOSED_BY_HOST_TEXT = '房主已关闭你的麦克风，需要发言时可以重新打开'
export const NOT_CONNECTED_TEXT = '语音连接恢复后可开关麦克风'

/** Reads an error without `instanceof`, because some errors of the browser's capture aren't `Error` objects. */
function describe(error: unknown): { name: string; message: string } {
  if (typeof error === 'string') return { name: '', message: error }
  const { name, message } = (error ?? {}) as { name?: unknown; message?: unknown }
  return { name: typeof name === 'string' ? name : '', message: typeof message === 'string' ? message : '' }
}

export const errorMessage = (error: unknown): string => describe(error).message

export function isNoMicrophoneError(error: unknown): boolean {
  const { name, message } = describe(error)
  return name === 'NotFoundError' || /requested device not found/i.test(message)
}

export function voiceErrorText(error: unknown): string {
  const { name, message } = describe(error)
  if (message === MICROPHONE_DENIED || name === 'NotAllowedError' || /permission denied/i.test(message))
    return NO_PERMISSION_TEXT
  if (isNoMicrophoneError(error)) return NO_MICROPHONE_TEXT
  if (name === 'NotReadableError' || /could not start audio source|device in use/i.test(message))
    return '麦克风无法启动，可能正被其他程序占用，请关闭后重试'
  if (name === 'OverconstrainedError') return '当前麦克风不可用，请在语音设置中换一个设备'
  // The connection broke while the microphone was being opened.
  if (/publication|publishing|publish track when/i.test(message)) return NOT_PUBLISHED_TEXT
  // "网络连接失败" is how our own requests report that a server can't be reached.
  if (/connect|failed to fetch|^网络连接失败/i.test(message)) return '无法连接语音服务，请稍后重试'
  // All other messages from the browser and the media client are in English, so the user doesn't see them.
  return /\p{Script=Han}/u.test(message) ? message : '语音操作失败'
}
