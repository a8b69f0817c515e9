import type { RuntimeKind } from '../runtime/profile'

type Headers = Record<string, string[]>

interface Services {
  apiOrigin: string
  socketUrl: string
}

const LOOPBACK = 'http://localhost:* http://127.0.0.1:*'
const WEEK = 604_800

/** Returns the address with the protocol of a WebSocket: `ws` for `http`, `wss` for `https`. */
const socketForm = (origin: string) => origin.replace(/^http/, 'ws')

/** Returns the policy for what the client's own pages may load and run. Development needs a looser one. */
export function buildContentSecurityPolicy(kind: RuntimeKind, { apiOrigin, socketUrl }: Services): string {
  const isDevelopment = kind === 'development'
  const socketOrigin = new URL(socketUrl.replace(/^ws/, 'http')).origin
  const connections = isDevelopment
    ? `ws: wss: ${LOOPBACK} ${apiOrigin} ${socketOrigin}`
    : [apiOrigin, socketForm(apiOrigin), socketOrigin, socketForm(socketOrigin)].join(' ')
  return [
    "default-src 'self'",
    `script-src 'self' ${isDevelopment ? "'unsafe-eval' " : ''}'wasm-unsafe-eval'`,
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' vsl-media: data: blob: https: ${isDevelopment ? `${LOOPBACK} ` : ''}${apiOrigin}`,
    "font-src 'self' data:",
    `connect-src 'self' ${connections}`,
    "worker-src 'self' blob:",
    "object-src 'none'",
    `frame-src ${isDevelopment ? "'self'" : "'none'"}`,
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
}

export function withContentSecurityPolicy(headers: Headers, policy: string): Headers {
  const others = Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'content-security-policy')
  return { ...Object.fromEntries(others), 'Content-Security-Policy': [policy] }
}

/**
 * Some servers send names in Chinese without encoding them. If the main process fetched a response with such a header,
 * the shell would never deliver it. All such characters are therefore encoded here.
 */
export const withPlainHeaders = (headers: Headers): Headers =>
  Object.fromEntries(
    Object.entries(headers).map(([name, values]) => [
      name,
      values.map((value) => value.replace(/[^\0-\x7f]+/g, encodeURIComponent)),
    ]),
  )

/** Lets pictures be cached for a week if the server says nothing about caching. */
export function imageCacheControl(headers: Headers): Headers {
  const named = new Map(Object.entries(headers).map(([name, values]) => [name.toLowerCase(), values]))
  const isImage = named.get('content-type')?.[0]?.startsWith('image/')
  return isImage && !named.has('cache-control') ? { 'Cache-Control': [`public, max-age=${WEEK}`] } : {}
}
