import type { ImageToSave } from '../../bridge'
import { isRecord, isText } from '../ipc/read'
import { refuse } from '../ipc/registry'

/** The limit for pictures that are read, copied or saved. */
export const MAX_IMAGE_BYTES = 20 * 1024 * 1024
export const PNG_PREFIX = 'data:image/png;base64,'
const MAX_DATA_URL = PNG_PREFIX.length + Math.ceil(MAX_IMAGE_BYTES / 3) * 4

export function readWebAddress(value: unknown): string {
  const isWeb = isText(value) && URL.canParse(value) && /^https?:$/.test(new URL(value).protocol)
  return isWeb ? value : refuse('图片地址无效')
}

export function readPng(payload: unknown): ImageToSave {
  const { dataUrl, suggestedName } = isRecord(payload) ? payload : {}
  if (!isText(dataUrl) || !dataUrl.startsWith(PNG_PREFIX)) return refuse('只支持 PNG 图片数据')
  if (dataUrl.length > MAX_DATA_URL) refuse('图片不能超过 20 MB')
  return { dataUrl, suggestedName: isText(suggestedName) ? suggestedName : undefined }
}
