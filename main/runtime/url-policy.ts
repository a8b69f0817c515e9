import { pathWithin } from './file-url'
import { PAGE_FILES, pagesFolder } from './paths'
import { isLoopbackUrl, type RuntimeProfile } from './profile'

const WANDERTUFT_PAGES = new Set([
  '/',
  '/index.html',
  '/voice-widget.html',
  '/notifications.html',
  '/notification-card.html',
])

/** Whether an address is one of the client's own pages. */
export function isAppPageUrl({ kind, rendererUrl }: RuntimeProfile, value: string): boolean {
  if (!URL.canParse(value)) return false
  const url = new URL(value)
  if (kind === 'development') return isLoopbackUrl(value) !== null
  if (kind !== 'wandertuft') return PAGE_FILES.some((page) => page === pathWithin(pagesFolder, value))
  return !url.username && !url.password && url.origin === rendererUrl && WANDERTUFT_PAGES.has(url.pathname)
}

/** Whether a `file:` address is one of the pages, or a script, style or picture that ships with them. */
export const isAppFileUrl = (value: string) => pathWithin(pagesFolder, value) !== null

export function isTrustedAppPage(profile: RuntimeProfile, value: string): boolean {
  if (!isAppPageUrl(profile, value)) return false
  return profile.kind !== 'development' || new URL(value).origin === new URL(profile.rendererUrl!).origin
}

/** Addresses that may be handed to the operating system. */
export const isAllowedExternalUrl = (value: unknown): value is string =>
  typeof value === 'string' &&
  URL.canParse(value) &&
  ['https:', 'http:', 'mailto:'].includes(new URL(value).protocol)
