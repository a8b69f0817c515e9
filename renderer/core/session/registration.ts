import { ApiError } from '@vostrala/api/error'
import { isOutcomeUnknown } from '../api/outcome'
import { apiRequest, getToken } from '../request'

/** The user has waited for the first answer already. */
const SECOND_TRY_MS = 10_000

/** The owner hashes of registrations that were sent and not confirmed. The server may have accepted any of them. */
const attempts = new Set<string>()

/** How the server names the online session that holds an account. */
async function ownerOf(onlineId: string): Promise<string> {
  const bytes = new TextEncoder().encode(`${getToken()}:${onlineId}`)
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

async function claim(id: string, expected?: string, limitMs?: number): Promise<void> {
  const send = (owner?: string) =>
    apiRequest('/auth/client-online', { method: 'POST', body: { id, expected: owner }, limitMs })
  try {
    await send(expected)
  } catch (error) {
    const owner = error instanceof ApiError && error.fields?.expected
    if (!owner || !attempts.has(owner)) throw error
    // The other client that is online is this one, by a try whose answer got lost.
    await send(owner)
  }
}

/** Makes this client the account's online one. `expected` names the one that it takes the account over from. */
export async function registerOnline(onlineId: string, expected?: string): Promise<void> {
  // Before the answer: who gives up the sign-in, as a slow start of the client does, ends this call with its account.
  const noted = ownerOf(onlineId).then((owner) => attempts.add(owner))
  try {
    await claim(onlineId, expected)
  } catch (error) {
    if (!isOutcomeUnknown(error)) throw error
    await noted
    await claim(onlineId, expected, SECOND_TRY_MS)
  }
  attempts.clear()
}
