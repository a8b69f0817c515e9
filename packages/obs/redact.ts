import { isCookieKey } from './serialize'

const redacted = '[REDACTED]'
const names = 'pwd|password|token|access_token|secret'

/**
 * Finds secret values in addresses. An address inside another address is percent-encoded once for each level: its "="
 * becomes %3D, then %253D. A value ends at a separator of its own or an outer level, not at one of a deeper level.
 */
const queryValues = [0, 1, 2, 3].map((level) => {
  const equals = level === 0 ? '=' : `%${'25'.repeat(level - 1)}3D`
  const separator = level === 0 ? '' : `(?!%(?:25){0,${level - 1}}(?:26|23))`
  return new RegExp(
    `(?<=(?:^|[^\\w%-]|%(?:25)*(?:3F|26|23))(?:${names})${equals})(?:${separator}(?!\\\\+")[^\\s&#"<>])+`,
    'gi',
  )
})

/** Finds secret values in JSON text. Thrown values that are no errors appear as such text in reports. */
const jsonValue = new RegExp(`(?<="(?:${names})"\\s*:\\s*")(?:[^"\\\\]|\\\\.)+`, 'gi')
const bearerValue = /(?<=\bBearer(?:\s+|%20|\+))[\w.~+/=%-]+/gi
const sensitiveKey = new RegExp(`^(?:${names})$`, 'i')

/** Replaces room passwords, tokens and other secrets in a text. The text around them is kept. */
export function redactSecrets(text: string, knownSecrets: readonly string[] = []): string {
  let result = text
  for (const secret of knownSecrets) {
    if (!secret) continue
    result = result.replaceAll(secret, redacted).replaceAll(encodeURIComponent(secret), redacted)
  }
  for (const pattern of [...queryValues, jsonValue, bearerValue]) result = result.replace(pattern, redacted)
  return result
}

/** Converts a report to JSON text without cookies and secrets. The names of properties may contain secrets, too. */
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
