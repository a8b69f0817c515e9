const files = import.meta.glob<string>('./*.webp', { eager: true, query: '?url', import: 'default' })

/** The client's own pictures of the preset avatars, by slug: every `<slug>.webp` in this folder. */
export const avatarPictures = new Map(
  Object.entries(files).map(([file, address]) => [file.slice('./'.length, -'.webp'.length), address]),
)
