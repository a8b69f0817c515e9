import { localAvatarUrl } from './avatars'

/** Returns where to load an avatar from: the client's own file for a preset, otherwise `address` itself. */
export function avatarSource(address?: string | null): string {
  if (!address) return ''
  const [path] = address.split(/[?#]/, 1) as [string]
  const slug = path.slice(path.lastIndexOf('/') + 1).replace(/\.webp$/, '')
  return localAvatarUrl(slug) || address
}
