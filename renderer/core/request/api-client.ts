import type { ApiCall } from '@vostrala/api/endpoints'
import { invalidResponse } from '@vostrala/api/error'
import { apiBlob, apiRequest, apiUpload, type RequestOptions } from './api-request'

type Further = Pick<RequestOptions, 'signal'>

const withBody =
  (method: string) =>
  <T = unknown>(path: string, body?: unknown) =>
    apiRequest<T>(path, { method, body })

/** Sends requests to the few paths that no endpoint family covers. */
export const apiClient = {
  get: <T = unknown>(path: string, query?: object, further?: Further) =>
    apiRequest<T>(path, { ...further, query }),
  post: withBody('POST'),
  patch: withBody('PATCH'),
  put: withBody('PUT'),
  del: withBody('DELETE'),
  upload: apiUpload,
  blob: apiBlob,
}

const SLOW_MS = 120_000

/** Sends the requests of `roomApi` and the other endpoint families. Throws if a reply lacks the expected data. */
export async function typedRequest({
  path,
  noReply,
  slow,
  ...options
}: ApiCall & Pick<RequestOptions, 'stepUp' | 'limitMs'>) {
  const data = await apiRequest(path, slow ? { limitMs: SLOW_MS, ...options } : options)
  if (noReply) return
  if (data === null) throw invalidResponse()
  return data
}
