import { ApiError } from '@vostrala/api/error'
import { isOutcomeUnknown } from '../api/outcome'
import { apiRequest, getToken } from '../request'

/** The limit for a second try. It is short, because the user has already waited for the first answer. */
const SECOND_TRY_MS = 10_000

/** The owner hashes of registrations that were sent and not confirmed. The server may have accepted any of them. */
const attempts = new Set<Promise<string>>()

/** Returns the hash by which the server names the online session that holds an account. */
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
    if (!owner || !(await Promise.all(attempts)).includes(owner)) throw error
    // The other client is in fact this one: the server accepted an earlier try whose answer got lost.
    await send(owner)
  }
}

/** Makes this client the one that is online with the account. `expected` names the session that it replaces. */
export async function registerOnline(onlineId: string, expected?: string): Promise<void> {
  // Noted before the answer arrives: a slow start may abort this call, although the server has accepted it.
  attempts.add(ownerOf(onlineId))
  try {
    await claim(onlineId, expected)
  } catch (error) {
    if (!isOutcomeUnknown(error)) throw error
    await claim(onlineId, expected, SECOND_TRY_MS)
  }
  attempts.clear()
}
