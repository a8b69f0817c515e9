import { createHmac } from 'node:crypto'

/** The key pair with which a LiveKit server starts in its development mode. */
const KEY = { id: 'devkey', secret: 'secret' }
const LIFE_SECONDS = 6 * 60 * 60

/** Allows one person to enter one channel. */
export interface Grant {
  identity: string
  name: string
  channel: string
  canPublish: boolean
}

interface Claims {
  sub: string
  name: string
  nbf: number
  exp: number
  video: { room: string; canPublish: boolean }
}

const encode = (part: unknown) => Buffer.from(JSON.stringify(part)).toString('base64url')
const signature = (content: string) => createHmac('sha256', KEY.secret).update(content).digest('base64url')

/** A LiveKit access token: a JWT whose grants name the channel. */
export function signGrant({ identity, name, channel, canPublish }: Grant, nowMs: number): string {
  const now = Math.floor(nowMs / 1_000)
  const claims = {
    iss: KEY.id,
    sub: identity,
    name,
    nbf: now - 60,
    exp: now + LIFE_SECONDS,
    video: { room: channel, roomJoin: true, canPublish, canSubscribe: true },
  }
  const content = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}`
  return `${content}.${signature(content)}`
}

/** Returns null if the token isn't signed by us, or isn't valid at this time. */
export function readGrant(token: string, nowMs: number): Grant | null {
  const [head, body = '', signed] = token.split('.')
  if (signed !== signature(`${head}.${body}`)) return null
  const { sub, name, nbf, exp, video } = JSON.parse(Buffer.from(body, 'base64url').toString()) as Claims
  if (nowMs < nbf * 1_000 || nowMs > exp * 1_000) return null
  return { identity: sub, name, channel: video.room, canPublish: video.canPublish }
}
