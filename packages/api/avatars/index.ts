// Without no-inline the bundler would write the smaller files into the first script as data addresses.
const files = import.meta.glob<string>('./*.webp', { eager: true, query: '?no-inline', import: 'default' })

/** The client's own pictures of the preset avatars, by slug: every `<slug>.webp` in this folder. */
const avatarPictures = new Map(
  Object.entries(files).map(([file, address]) => [file.slice('./'.length, -'.webp'.length), address]),
)

/** Empty for a slug that the client has no picture of. */
export function localAvatarUrl(slug: string): string {
  return avatarPictures.get(slug) ?? ''
}
