import type { MessageImageUpload } from '@vostrala/api/records/chat'
import { accountSignal } from '../data'
import { accountSwitched, apiClient } from '../request'
import { isOutcomeUnknown } from './outcome'

const DEADLINE_MS = 90_000
const PAUSE_MS = 500
const finalStates = ['ready', 'review', 'rejected', 'failed', 'deleting']

/**
 * Uploads a picture and waits until the server has processed it. All posts of one picture have the same request id:
 * this tells the server that a repeated post only asks about the upload.
 */
export async function uploadMessageImage(
  conversationId: number,
  file: File,
  requestId: string,
): Promise<MessageImageUpload> {
  const account = accountSignal()
  const deadline = Date.now() + DEADLINE_MS
  let lostOnce = false
  for (;;) {
    const form = new FormData()
    form.set('file', file)
    form.set('upload_request_id', requestId)
    const upload = await apiClient
      .upload<MessageImageUpload>(`/conversations/${conversationId}/images`, form)
      .catch((error: unknown) => {
        if (lostOnce || !isOutcomeUnknown(error)) throw error
        // The server may still be processing the picture, so the next post asks for its state.
        lostOnce = true
        return { status: 'processing' } as MessageImageUpload
      })
    if (finalStates.includes(upload.status)) return upload
    if (upload.status !== 'processing' || Date.now() >= deadline) throw new Error('图片上传超时，请重试')
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
    // If another user has signed in, the next post would be sent in their name.
    if (account.aborted) throw accountSwitched()
  }
}

export const readMessageImage = (messageId: number, variant: string) =>
  apiClient.blob(`/messages/${messageId}/image?variant=${encodeURIComponent(variant)}`)
