import { readonly, ref } from 'vue'
import { bridge } from '../bridge'
import { startNextEpoch } from './epoch'
import { inBackground } from './machine'
import { clearThrottle } from './throttle'
import { settleVerification } from './verification-prompt'

let token: string | null = null
let clientOnlineId: string | null = null
let isGivenUp = false
let overlayBackends: readonly string[] = []
const tokenListeners: (() => void)[] = []
const since = ref<number | null>(null)

/** When this client's online session began, in milliseconds. */
export const onlineSessionSince = readonly(since)
/** Why the page was last signed out. The sign-in page shows this text and then clears it. */
export const sessionLostMessage = ref('')

export const getToken = () => token
export const getClientOnlineId = () => clientOnlineId

/** Sets the network backends of this machine. The server gives room leases only to clients that name them. */
export function setOverlayBackends(ids: readonly string[]): void {
  overlayBackends = ids
}

/** `callback` runs after the old token's requests were aborted, while `getToken` still returns the old token. */
export function onTokenChange(callback: () => void): void {
  tokenListeners.push(callback)
}

function applyToken(next: string | null): void {
  if (next === token) return
  settleVerification(false)
  startNextEpoch()
  clearThrottle()
  for (const listener of tokenListeners) {
    try {
      listener()
    } catch (error) {
      // If the error stopped the loop, the page would go on with the old account's token.
      console.error('[api] 切换账号时重置失败', error)
    }
  }
  token = next
}

export async function setToken(next: string | null): Promise<void> {
  applyToken(next)
  await bridge().prefs.set({ token: next })
}

export async function setClientOnlineId(id: string): Promise<void> {
  clientOnlineId = id
  isGivenUp = false
  const startedAt = await bridge().app.setOnlineSession(id)
  if (clientOnlineId === id) since.value = startedAt
}

/**
 * Called before the page ends its online session, so that a refused request isn't taken for a sign-in elsewhere. The
 * caller must sign out afterwards.
 */
export function giveUpOnlineSession(): void {
  isGivenUp = true
}
export const isOnlineSessionGivenUp = () => isGivenUp

/** Signs out in this page, without a request to the server. The page then returns to its sign-in view. */
export function signOutLocally(message = ''): void {
  clientOnlineId = null
  isGivenUp = false
  since.value = null
  sessionLostMessage.value = message
  applyToken(null)
  inBackground(() => bridge().app.setOnlineSession(null))
}

export function credentialHeaders(): Record<string, string> {
  return {
    ...(token && { Authorization: `Bearer ${token}` }),
    ...(clientOnlineId && { 'X-Client-Online': clientOnlineId }),
  }
}

export function backendHeaders(): Record<string, string> {
  return overlayBackends.length ? { 'X-Overlay-Backends': overlayBackends.join(',') } : {}
}
