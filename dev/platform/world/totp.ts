import { createHmac, randomBytes } from 'node:crypto'
import type { User } from './people'

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'
const STEP = 30_000

export function createTotpSecret(): string {
  return [...randomBytes(32)].map((byte) => ALPHABET[byte % 32]).join('')
}

function secretBytes(secret: string): Buffer {
  const bits = [...secret].map((letter) => ALPHABET.indexOf(letter).toString(2).padStart(5, '0')).join('')
  return Buffer.from((bits.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)))
}

function codeOfStep(secret: string, step: number): string {
  const counter = Buffer.alloc(8)
  counter.writeBigUInt64BE(BigInt(step))
  const digest = createHmac('sha1', secretBytes(secret)).update(counter).digest()
  const offset = (digest.at(-1) ?? 0) & 15
  return String((digest.readUInt32BE(offset) & 0x7fffffff) % 1_000_000).padStart(6, '0')
}

export function totpUri(secret: string, account: string): string {
  return `otpauth://totp/${encodeURIComponent(`沃斯拉:${account}`)}?secret=${secret}&issuer=${encodeURIComponent('沃斯拉')}`
}

/** The time step to which the code belongs. The clocks may differ by one step. Null if the code is wrong. */
export function totpStep(secret: string, code: string, now: number): number | null {
  const current = Math.floor(now / STEP)
  return [current, current - 1, current + 1].find((step) => codeOfStep(secret, step) === code) ?? null
}

/** Whether the code is right and wasn't used before. Each code works only once. */
export function useTotpCode(user: User, code: string, now: number): boolean {
  const step = user.totp && totpStep(user.totp.secret, code, now)
  if (!user.totp || step === null || step <= user.totp.usedStep) return false
  user.totp.usedStep = step
  return true
}

/** The code that the user's authenticator shows, or the next one if the current code was already used. */
export function currentTotpCode(secret: string, usedStep: number, now: number): string {
  return codeOfStep(secret, Math.max(Math.floor(now / STEP), usedStep + 1))
}
