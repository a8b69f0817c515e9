import { localAvatarUrl } from './avatars'

/** Where an avatar comes from: a preset's from the client's own files, any other from the server's address. */
export function avatarSource(address?: string | null): string {
  if (!address) return ''
  const [path] = address.split(/[?#]/, 1) as [string]
  const slug = path.slice(path.lastIndexOf('/') + 1).replace(/\.webp$/, '')
  return localAvatarUrl(slug) || address
}
