import { ApiError, type ApiErrorEnvelope } from '@vostrala/api/error'
import { site } from '@vostrala/site'
import { bridge } from '../bridge'
import {
  backendHeaders,
  credentialHeaders,
  getToken,
  isOnlineSessionGivenUp,
  signOutLocally,
} from './credentials'
import { classifyRoute, sendDiagnosticEvent } from './diagnostics'
import { checkEpoch, guardedFetch, requestEpoch } from './epoch'
import { inBackground } from './machine'
import { parseApiResponse } from './reply'
import { removeSavedAccount } from './saved-accounts'
import { rememberThrottle, throttled } from './throttle'
import { openVerification } from './verification-prompt'

export interface RequestOptions {
  method?: string
  query?: object
  /** Any JSON value. If it is missing, the request has no body. */
  body?: unknown
  signal?: AbortSignal
  /** False for calls of the verification dialog itself: a refusal would open that dialog and wait for it. */
  stepUp?: boolean
  /** How long the server may be silent, in ms. Set only for long work, or if nobody can wait the usual time. */
  limitMs?: number
}

const STEP_UP_CODES = ['sudo_required', 'verification_channel_required', 'verification_bootstrap_required']

let harvest: (body: unknown, startedAt: number) => void = () => {}

/** Sets the function that collects names from every successful reply. `startedAt` tells how old the reply may be. */
export function onHarvest(callback: typeof harvest): void {
  harvest = callback
}

/** A development server forwards these paths, so a page that comes from one sends its requests there. */
export const apiBase = () => (location.protocol === 'http:' ? location.origin : site.apiOrigin) + '/api/v1'

export function apiRequest<T = unknown>(path: string, options: RequestOptions = {}): Promise<T> {
  return attempt(path, options) as Promise<T>
}

/** `verified` is set if the user has just verified their identity. Its `session` comes from the server's refusal. */
async function attempt(path: string, options: RequestOptions, verified?: { session: string | null }) {
  const { method = 'GET', signal } = options
  signal?.throwIfAborted()
  const key = `${method}:${path}`
  const refusal = throttled(key)
  if (refusal) throw refusal

  const epoch = requestEpoch
  const startedAt = Date.now()
  const checkWanted = () => {
    checkEpoch(epoch)
    signal?.throwIfAborted()
  }
  const reply = await send(path, options, verified?.session)
  checkWanted()
  if (reply.status === 204) return
  const { body, failure } = await parseApiResponse(reply, epoch)
  checkWanted()
  if (reply.ok) {
    // A list may be as old as its request, and must not replace newer names. The reply to a change is always new.
    harvest(body, method === 'GET' ? startedAt : Date.now())
    return body
  }

  const code = failure.error?.code
  const mayVerify = options.stepUp !== false && !verified && !/^\/me\/(sudo|verification)/.test(path)
  if (mayVerify && reply.status === 403 && code && STEP_UP_CODES.includes(code)) {
    await openVerification(code === 'verification_bootstrap_required')
    checkEpoch(epoch)
    return attempt(path, options, { session: reply.headers.get('X-Verification-Session') })
  }
  const error = refused(reply, failure)
  rememberThrottle(key, error)
  throw error
}

async function send(path: string, options: RequestOptions, verificationSession?: string | null) {
  const { method = 'GET', query = {}, body, signal, limitMs } = options
  const url = new URL(apiBase() + path)
  for (const [name, value] of Object.entries(query)) {
    if (value != null && value !== '') url.searchParams.set(name, String(value))
  }
  const route = classifyRoute(path)
  const began = performance.now()
  const report = (outcome: 'response' | 'aborted' | 'network_error', reply?: Response) =>
    sendDiagnosticEvent({
      kind: 'http',
      route,
      request_id: reply?.headers.get('X-Request-Id') ?? null,
      status: reply?.status ?? null,
      elapsed_ms: performance.now() - began,
      outcome,
    })
  try {
    const headers = {
      Accept: 'application/json',
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
      ...(verificationSession && { 'X-Verification-Session': verificationSession }),
      ...credentialHeaders(),
      ...backendHeaders(),
    }
    const text = body === undefined ? undefined : JSON.stringify(body)
    // Without `no-store`, the browser allows only one request at a time to the same address, to fill its cache: if a
    // request hung, the next one would wait for 20 seconds.
    const init: RequestInit = { method, headers, body: text, signal, cache: 'no-store' }
    const reply = await guardedFetch(url.href, init, limitMs)
    report('response', reply)
    return reply
  } catch (error) {
    const aborted = signal?.aborted || (error instanceof DOMException && error.name === 'AbortError')
    report(aborted ? 'aborted' : 'network_error')
    throw error
  }
}

const apiError = ({ status, headers }: Response, failure: ApiErrorEnvelope) =>
  new ApiError(status, failure, headers.get('Retry-After'))

/** Returns the error for a refused request. Signs the page out if the server says that the session is gone. */
function refused(reply: Response, failure: ApiErrorEnvelope): ApiError {
  const error = apiError(reply, failure)
  if (error.code === 'client_offline') {
    // The page is ending its online session itself, so this refusal doesn't mean a sign-in elsewhere.
    if (isOnlineSessionGivenUp()) return error
    // The token stays valid: the user can return by choosing the account again.
    signOutLocally('账号已在其他客户端登录或在线状态已过期，请重新选择账号进入。')
  }
  const token = getToken()
  if (reply.status === 401 && token) {
    const reason = error.code === 'session_revoked' && failure.error?.message
    signOutLocally(reason || '该账号的登录凭据已过期，请重新验证身份。')
    inBackground(() => removeSavedAccount(token))
    inBackground(() => bridge().prefs.set({ token: null }))
  }
  return error
}

/** The server is silent until it has the whole file, and a slow connection may need minutes for that. */
const UPLOAD_SILENCE_MS = 180_000

/** Sends a form with files. A refusal never opens the verification dialog. */
export async function apiUpload<T = unknown>(path: string, form: FormData): Promise<T> {
  const epoch = requestEpoch
  const init = {
    method: 'POST',
    headers: { Accept: 'application/json', ...credentialHeaders(), ...backendHeaders() },
    body: form,
  }
  const reply = await guardedFetch(apiBase() + path, init, UPLOAD_SILENCE_MS)
  const { body, failure } = await parseApiResponse(reply, epoch)
  checkEpoch(epoch)
  if (!reply.ok) throw refused(reply, failure)
  harvest(body, Date.now())
  return body as T
}

/** Loads raw bytes, such as a picture that only the members of its conversation may see. */
export async function apiBlob(path: string): Promise<Blob> {
  const epoch = requestEpoch
  const reply = await guardedFetch(apiBase() + path, { headers: credentialHeaders() })
  if (!reply.ok) {
    const { failure } = await parseApiResponse(reply, epoch)
    throw apiError(reply, failure)
  }
  const bytes = await reply.blob()
  checkEpoch(epoch)
  return bytes
}
