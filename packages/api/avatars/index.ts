// Without `no-inline`, the bundler would embed the smaller files in the first script as data URLs.
const files = import.meta.glob<string>('./*.webp', { eager: true, query: '?no-inline', import: 'default' })

/** The client's own pictures of the preset avatars, by slug: every `<slug>.webp` in this folder. */
const avatarPictures = new Map(
  Object.entries(files).map(([file, address]) => [file.slice('./'.length, -'.webp'.length), address]),
)

/** Returns the address of a preset avatar's picture, or an empty text if the client has none for this slug. */
export function localAvatarUrl(slug: string): string {
  return avatarPictures.get(slug) ?? ''
}
