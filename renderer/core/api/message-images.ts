import type { MessageImageUpload } from '@vostrala/api/records/chat'
import { accountSignal } from '../data'
import { accountSwitched, apiClient } from '../request'
import { isOutcomeUnknown } from './outcome'

const DEADLINE_MS = 90_000
const PAUSE_MS = 500
const finalStates = ['ready', 'review', 'rejected', 'failed', 'deleting']

/**
 * Uploads a picture and waits until the server is done with it. Every post of one picture carries the same request
 * id, by which the server tells a question about the upload from a new one.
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
        // The server may well be at work on it.
        lostOnce = true
        return { status: 'processing' } as MessageImageUpload
      })
    if (finalStates.includes(upload.status)) return upload
    if (upload.status !== 'processing' || Date.now() >= deadline) throw new Error('图片上传超时，请重试')
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
    // The next post would go out in the name of whoever is signed in now.
    if (account.aborted) throw accountSwitched()
  }
}

export const readMessageImage = (messageId: number, variant: string) =>
  apiClient.blob(`/messages/${messageId}/image?variant=${encodeURIComponent(variant)}`)
