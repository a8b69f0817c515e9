import type { ChatMessage } from '@vostrala/api/records/chat'

/** Returns the pictures that the image viewer can show. */
export const viewableImages = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages.filter(({ kind, id, revoked_at, image }) => kind === 'image' && id > 0 && !revoked_at && image)

export function neighbourImageId(
  images: readonly ChatMessage[],
  messageId: number | null,
  step: number,
): number | null {
  const index = images.findIndex(({ id }) => id === messageId)
  return index < 0 ? null : (images[index + step]?.id ?? null)
}
