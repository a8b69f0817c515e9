import { collectDebugIds } from './debug-ids'
import { exceptionChain } from './exceptions'
import { createRateLimiter, type RateLimit } from './rate-limit'
import type { Breadcrumb, ExceptionRecord } from './records'
import { writeRedacted } from './redact'
import { safeSerialize, textOf } from './serialize'

export interface ReporterConfig {
  /** The client key URL of the error service. If it isn't valid, nothing is reported. */
  dsn: string
  environment: string
  release: string
  app: string
  tags?: Record<string, string>
  limit?: RateLimit
  /** The error service's name for the runtime, such as `node`. Default: `javascript`. */
  platform?: string
  /** Returns the texts that no report may contain. Called for each report, because the account can change. */
  secrets?: () => readonly string[]
}

interface CaptureOptions {
  exceptions?: ExceptionRecord[]
  mechanism?: string
  handled?: boolean
  level?: string
  tags?: Record<string, string>
  fingerprint?: string[]
  /** Debug ids by file name. They take precedence over the ids of this runtime's own files. */
  debugIds?: Record<string, string>
  breadcrumbs?: Breadcrumb[]
  url?: string
  userAgent?: string
  extra?: Record<string, unknown>
}

/** Sends one envelope. The reporter doesn't wait for the result. If sending fails, only this event is lost. */
export type Transport = (url: string, envelope: string) => Promise<unknown>

const defaultLimit: RateLimit = { max: 20, windowMs: 60_000, dedupeMs: 5_000 }
const ownBreadcrumbs = 200

export class ErrorReporter {
  private readonly url: string | null
  private readonly admit: (key: string) => boolean
  private readonly tags: Map<string, string>
  private readonly breadcrumbs: Breadcrumb[] = []
  private user = ''

  constructor(
    private readonly config: ReporterConfig,
    private readonly transport: Transport,
  ) {
    this.url = envelopeUrl(config.dsn)
    this.admit = createRateLimiter(config.limit ?? defaultLimit, Date.now)
    this.tags = new Map(Object.entries({ app: config.app, ...config.tags }))
  }

  /** Reports an error and returns the event's id. Returns an empty text if nothing is sent. */
  capture(value: unknown, options: CaptureOptions = {}): string {
    if (!this.url) return ''
    const exceptions = options.exceptions?.length
      ? options.exceptions
      : exceptionChain(value, options.mechanism, options.handled)
    if (!this.admit(rateKey(exceptions, options.fingerprint))) return ''

    const eventId = randomId()
    const facts = this.describe(eventId, exceptions, options)
    let envelope: string
    try {
      envelope = this.writeEnvelope({
        ...facts,
        extra: safeSerialize({ raw_error: value, ...options.extra }),
      })
    } catch (error) {
      // A value that is nested too deeply overflows the stack. The report is then sent without `extra`.
      envelope = this.writeEnvelope({ ...facts, extra: { $unavailable: textOf(error) } })
    }
    const { url, transport } = this
    void (async () => transport(url, envelope))().catch(() => {})
    return eventId
  }

  addBreadcrumb(category: string, message: string, level = 'info') {
    if (!this.url) return
    this.breadcrumbs.push({ timestamp: Date.now() / 1000, category, level, message })
    if (this.breadcrumbs.length > ownBreadcrumbs) this.breadcrumbs.shift()
  }

  setUser(id: string | number | null) {
    this.user = id === null ? '' : String(id)
  }

  setTag(key: string, value: string | undefined) {
    if (value === undefined) this.tags.delete(key)
    else this.tags.set(key, value)
  }

  private describe(eventId: string, exceptions: ExceptionRecord[], options: CaptureOptions) {
    const { url, userAgent } = options
    const images = debugImages(exceptions, { ...collectDebugIds(), ...options.debugIds })
    return {
      event_id: eventId,
      timestamp: Date.now() / 1000,
      platform: this.config.platform ?? 'javascript',
      level: options.level ?? 'error',
      logger: this.config.app,
      environment: this.config.environment,
      release: this.config.release,
      tags: { ...Object.fromEntries(this.tags), ...options.tags },
      fingerprint: options.fingerprint,
      user: this.user ? { id: this.user } : undefined,
      request:
        url || userAgent ? { url, headers: userAgent ? { 'User-Agent': userAgent } : undefined } : undefined,
      exception: { values: exceptions },
      debug_meta: images.length > 0 ? { images } : undefined,
      breadcrumbs: { values: [...(options.breadcrumbs ?? []), ...this.breadcrumbs] },
    }
  }

  /** Three lines of JSON: the envelope's header, the item's header, the event. */
  private writeEnvelope(event: { event_id: string; [member: string]: unknown }): string {
    const header = JSON.stringify({ event_id: event.event_id, sent_at: new Date().toISOString() })
    return `${header}\n{"type":"event"}\n${writeRedacted(event, this.config.secrets?.() ?? [])}\n`
  }
}

function envelopeUrl(dsn: string): string | null {
  if (!URL.canParse(dsn)) return null
  const { protocol, host, username, pathname } = new URL(dsn)
  const project = pathname.replace(/^\/+/, '')
  if (!username || !project) return null
  return `${protocol}//${host}/api/${project}/envelope/?sentry_key=${username}&sentry_version=7`
}

/** Returns the key by which the rate limiter recognises an event that occurs again. */
function rateKey(exceptions: ExceptionRecord[], fingerprint?: string[]): string {
  if (fingerprint?.length) return JSON.stringify(fingerprint)
  const last = exceptions.at(-1)
  const frame = last?.stacktrace?.frames.at(-1)
  return `${last?.type}:${last?.value}@${frame?.filename}:${frame?.lineno}:${frame?.colno}`
}

function debugImages(exceptions: ExceptionRecord[], ids: Record<string, string>) {
  const files = new Set(
    exceptions.flatMap(({ stacktrace }) => stacktrace?.frames.map((frame) => frame.filename) ?? []),
  )
  return [...files].flatMap((file) => {
    const id = Object.hasOwn(ids, file) ? ids[file] : undefined
    return id ? [{ type: 'sourcemap', code_file: file, debug_id: id }] : []
  })
}

const randomId = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join(
    '',
  )
