import { avatarCatalogue, type AvatarEntry } from './catalogue'
import { localAvatarUrl } from './index'

interface BuiltinAvatar extends AvatarEntry {
  localUrl: string
}

/** The preset avatars that the picker offers. In avatar-source.ts, they would enlarge the page's first script. */
export const builtinAvatars: readonly BuiltinAvatar[] = avatarCatalogue
  .map((entry) => ({ ...entry, localUrl: localAvatarUrl(entry.slug) }))
  .filter(({ localUrl }) => localUrl)
