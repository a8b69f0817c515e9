import { isRecord, isText } from '../ipc/read'

const REDACTED = '[REDACTED]'
/** Anything shorter would also be found in harmless text. */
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
  // What an earlier pass has put there. The last pattern would leave its closing bracket and add a new one each time.
  String.raw`\[REDACTED\]`,
  // In JSON that was itself written as text into a log line.
  String.raw`\\+"[^"\r\n]*"`,
  String.raw`"(?:\\.|[^"\\\r\n])*"`,
  String.raw`'[^'\r\n]*'`,
  String.raw`[^\s,}\]&)]+`,
].join('|')
/** In a printed list of arguments a comma stands before the value. */
const COMMA = String.raw`(?<=--?[\w-]+\\*["'])\s*,\s*`
// The look ahead keeps a long run of blanks from being tried at each of its characters.
const PAIRS = new RegExp(
  String.raw`(\b(?:${WORDS})\b\\*["']?(?:\s*[:=]\s*|\s+|${COMMA})(?:Some\()?)(?:(?:Basic|Bearer)\s+)?(?=\S)(?:${VALUES})`,
  'gi',
)

/** An argument whose value is the next one. */
const FLAG = new RegExp(`^--?(?:${WORDS})$`, 'i')

/** Of any scheme: proxies and relays have addresses too. */
const ADDRESS_CREDENTIALS = /(:\/\/)[^\s/@"]+@/g

const isFlag = (value: unknown) => isText(value) && FLAG.test(value)

/** For every text that leaves the machine. `secrets` are the known ones; others are found by the words around them. */
export function redactText(text: string, secrets: readonly string[]): string {
  let redacted = text
  for (const secret of secrets)
    // Most texts of a history are shorter than any secret, and there are tens of thousands of them.
    if (secret.length >= MIN_SECRET_LENGTH && secret.length <= redacted.length)
      redacted = redacted.replaceAll(secret, REDACTED)
  return redacted
    .replace(BEARER, `Bearer ${REDACTED}`)
    .replace(PAIRS, `$1${REDACTED}`)
    .replace(ADDRESS_CREDENTIALS, `$1${REDACTED}@`)
}

/** The same for a whole record. What stands under a telling key goes as a whole, whatever it is. */
export function redactObject<Value>(value: Value, secrets: readonly string[]): Value
export function redactObject(value: unknown, secrets: readonly string[]): unknown {
  // A history says the same few things thousands of times.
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
