import type { Edition } from './editions'

/** The build that asks for a download. The platform chooses the file by this build's version and machine. */
export interface ClientBuild {
  apiOrigin: string
  version: string
  arch: string
  edition: Edition
}

const VERSION = /^\d+\.\d+\.\d+(-[0-9A-Za-z.-]+)?(\+[0-9A-Za-z.-]+)?$/
const LOOPBACK = ['127.0.0.1', 'localhost']

function publicUrl(origin: string, path: string, allowLoopback = false): URL | null {
  if (!URL.canParse(path, origin)) return null
  const url = new URL(path, origin)
  const isSafe =
    url.protocol === 'https:' ||
    (allowLoopback && url.protocol === 'http:' && LOOPBACK.includes(url.hostname))
  return isSafe && !url.username && !url.password ? url : null
}

/** The address where the platform describes the components for this build. Null if there are none. */
export function systemComponentsUrl({ apiOrigin, version, arch, edition }: ClientBuild): URL | null {
  if (!['x64', 'arm64'].includes(arch) || !VERSION.test(version)) return null
  const url = publicUrl(apiOrigin, '/api/v1/public/client/system-components', true)
  if (url) url.search = new URLSearchParams({ version, arch, variant: edition.variant }).toString()
  return url
}

/** The address of this version's setup program. Null except on x64 machines. */
export function installerDownloadUrl({ apiOrigin, version, arch, edition }: ClientBuild): string | null {
  if (arch !== 'x64' || !VERSION.test(version)) return null
  const file = encodeURIComponent(`${edition.installer}-${version}-x64-setup.exe`)
  const url = publicUrl(apiOrigin, `/api/v1/public/client/dl/${file}`)
  if (url && edition.variant === 'wandertuft') url.searchParams.set('variant', 'wandertuft')
  return url?.href ?? null
}
