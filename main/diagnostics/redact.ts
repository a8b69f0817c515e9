import { isRecord, isText } from '../ipc/read'

const REDACTED = '[REDACTED]'
/** A shorter secret isn't replaced, because it would also be found in harmless text. */
const MIN_SECRET_LENGTH = 6

const SECRET_KEY =
  /^(argv|env|environment|network[_-]?secret|password|passwd|secret|cookie|authorization|api[_-]?key|.*token)$/is

const BEARER = /\bBearer\s+[\w.~+/-]+=*/gi

const WORDS = [
  'network[_-]?secret',
  'access[_-]?token',
  'refresh[_-]?token',
  'token',
  'password',
  'passwd',
  'secret',
  'authorization',
  'cookie',
  'api[_-]?key',
  'signature',
].join('|')
/** One of a header's cookies. */
const COOKIE = String.raw`[^\s;,"'=]+=(?:"[^"\r\n]*"|[^\s;,"']*)`
const VALUES = [
  String.raw`(?<=\bcookie\\*["']?\s*[:=]\s*)${COOKIE}(?:;\s*(?:${COOKIE}|[^\s;,"']+))+`,
  // A value that is already redacted. The last pattern would match it without its `]`, and so add a second `]` to it.
  String.raw`\[REDACTED\]`,
  // A value in JSON that was written as text into a log line, so that its quotes are escaped.
  String.raw`\\+"[^"\r\n]*"`,
  String.raw`"(?:\\.|[^"\\\r\n])*"`,
  String.raw`'[^'\r\n]*'`,
  String.raw`[^\s,}\]&)]+`,
].join('|')
/** The comma between an argument and its value in a printed list of arguments. */
const COMMA = String.raw`(?<=--?[\w-]+\\*["'])\s*,\s*`
// Without the look-ahead `(?=\S)`, a long run of blanks would be searched once for each blank, which takes too long.
const PAIRS = new RegExp(
  String.raw`(\b(?:${WORDS})\b\\*["']?(?:\s*[:=]\s*|\s+|${COMMA})(?:Some\()?)(?:(?:Basic|Bearer)\s+)?(?=\S)(?:${VALUES})`,
  'gi',
)

/** An argument whose value is the next argument. */
const FLAG = new RegExp(`^--?(?:${WORDS})$`, 'i')

/** Credentials in an address of any scheme, because proxies and relays have addresses too. */
const ADDRESS_CREDENTIALS = /(:\/\/)[^\s/@"]+@/g

const isFlag = (value: unknown) => isText(value) && FLAG.test(value)

/** Replaces secrets in a text that leaves the machine: the known `secrets`, and others by the words before them. */
export function redactText(text: string, secrets: readonly string[]): string {
  let redacted = text
  for (const secret of secrets)
    // Saves time: a history has tens of thousands of texts, and most are shorter than any secret.
    if (secret.length >= MIN_SECRET_LENGTH && secret.length <= redacted.length)
      redacted = redacted.replaceAll(secret, REDACTED)
  return redacted
    .replace(BEARER, `Bearer ${REDACTED}`)
    .replace(PAIRS, `$1${REDACTED}`)
    .replace(ADDRESS_CREDENTIALS, `$1${REDACTED}@`)
}

/** Like `redactText`, for a whole record. The value of a key such as "password" is replaced whole, whatever it is. */
export function redactObject<Value>(value: Value, secrets: readonly string[]): Value
export function redactObject(value: unknown, secrets: readonly string[]): unknown {
  // A history contains the same few texts thousands of times, so each result is kept.
  const known = new Map<string, string>()

  function redact(inner: unknown): unknown {
    if (isText(inner)) {
      const redacted = known.get(inner) ?? redactText(inner, secrets)
      known.set(inner, redacted)
      return redacted
    }
    if (Array.isArray(inner))
      return inner.map((item, index) => (isFlag(inner[index - 1]) ? REDACTED : redact(item)))
    if (!isRecord(inner)) return inner
    const members: Record<string, unknown> = {}
    for (const key of Object.keys(inner)) members[key] = SECRET_KEY.test(key) ? REDACTED : redact(inner[key])
    return members
  }
  return redact(value)
}
