import { avatarCatalogue, type AvatarEntry } from './catalogue'
import { localAvatarUrl } from './index'

interface BuiltinAvatar extends AvatarEntry {
  localUrl: string
}

/** What the picker offers. Not in avatar-source.ts, which would carry the names into the first script. */
export const builtinAvatars: readonly BuiltinAvatar[] = avatarCatalogue
  .map((entry) => ({ ...entry, localUrl: localAvatarUrl(entry.slug) }))
  .filter(({ localUrl }) => localUrl)
