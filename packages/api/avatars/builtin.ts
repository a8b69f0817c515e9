import { avatarCatalogue, type AvatarEntry } from './catalogue'
import { localAvatarUrl } from './index'

interface BuiltinAvatar extends AvatarEntry {
  localUrl: string
}

/** The picker's preset avatars. They aren't in avatar-source.ts, which is part of the page's first script. */
export const builtinAvatars: readonly BuiltinAvatar[] = avatarCatalogue
  .map((entry) => ({ ...entry, localUrl: localAvatarUrl(entry.slug) }))
  .filter(({ localUrl }) => localUrl)
