import type { UpdateState } from '../../../bridge'
import type { ClientRelease } from '../../core/updates'

const megabytes = (bytes: number) => `${(bytes / 1_048_576).toFixed(1)} MB`

/** Returns '' if the size is unknown. */
export const sizeText = (bytes: number | undefined): string => (bytes ? megabytes(bytes) : '')

export function progressText({ status, transferred, total, bytesPerSecond }: UpdateState): string {
  if (status !== 'downloading' || !total) return ''
  const speed = bytesPerSecond > 0 ? ` · ${megabytes(bytesPerSecond)}/s` : ''
  return `${megabytes(transferred)} / ${megabytes(total)}${speed}`
}

/** The release's own title; empty when it only repeats the version, which the dialog's title says already. */
export function releaseTitle({ latest }: ClientRelease): string {
  const title = latest?.title.trim() ?? ''
  const bare = title
    .replaceAll(/\s/g, '')
    .replace(/^客户端/, '')
    .replace(/^v/i, '')
  return bare === latest?.version ? '' : title
}
