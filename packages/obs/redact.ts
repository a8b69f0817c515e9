import { isCookieKey } from './serialize'

const redacted = '[REDACTED]'
const names = 'pwd|password|token|access_token|secret'

/**
 * An address inside another address is percent-encoded, once for each level: its "=" reads %3D, then %253D.
 * A value ends at the separators of its own level and of the levels around it, never at one that is part of it.
 */
const queryValues = [0, 1, 2, 3].map((level) => {
  const equals = level === 0 ? '=' : `%${'25'.repeat(level - 1)}3D`
  const separator = level === 0 ? '' : `(?!%(?:25){0,${level - 1}}(?:26|23))`
  return new RegExp(
    `(?<=(?:^|[^\\w%-]|%(?:25)*(?:3F|26|23))(?:${names})${equals})(?:${separator}(?!\\\\+")[^\\s&#"<>])+`,
    'gi',
  )
})

/** Members of values that were thrown as they are and became JSON text. */
const jsonValue = new RegExp(`(?<="(?:${names})"\\s*:\\s*")(?:[^"\\\\]|\\\\.)+`, 'gi')
const bearerValue = /(?<=\bBearer(?:\s+|%20|\+))[\w.~+/=%-]+/gi
const sensitiveKey = new RegExp(`^(?:${names})$`, 'i')

/** Takes room passwords, tokens and other secrets out of a text; what stands around them stays. */
export function redactSecrets(text: string, knownSecrets: readonly string[] = []): string {
  let result = text
  for (const secret of knownSecrets) {
    if (!secret) continue
    result = result.replaceAll(secret, redacted).replaceAll(encodeURIComponent(secret), redacted)
  }
  for (const pattern of [...queryValues, jsonValue, bearerValue]) result = result.replace(pattern, redacted)
  return result
}

/** A finished report as JSON text: every text in it, names of members too, without secrets and cookies. */
export function writeRedacted(report: unknown, knownSecrets: readonly string[]): string {
  return JSON.stringify(report, (key, value: unknown) => {
    if (typeof value === 'string') {
      return sensitiveKey.test(key) ? redacted : redactSecrets(value, knownSecrets)
    }
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
    const members = Object.entries(value).filter(([name]) => !isCookieKey(name))
    return Object.fromEntries(members.map(([name, member]) => [redactSecrets(name, knownSecrets), member]))
  })
}
