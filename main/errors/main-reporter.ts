import { ErrorReporter, type Transport } from '@vostrala/obs'
import { site } from '@vostrala/site'
import { isId } from '../ipc/read'
import { errorFingerprint } from './fingerprint'
import type { MainErrorReport } from './report'

interface ReporterContext {
  version: string
  platform: string
  arch: string
  deviceId: string
}

export type MainErrors = ReturnType<typeof createMainErrors>

/** Creates the only error reporter of the process. It works from the start; facts about the client are added later. */
export function createMainErrors(deps: { fetch: (url: string, init: RequestInit) => Promise<unknown> }) {
  let context: ReporterContext = { version: '', platform: process.platform, arch: process.arch, deviceId: '' }
  let reporter: ErrorReporter | null = null
  let userSource: () => number | null = () => null
  let secretSource: () => readonly string[] = () => []

  const post: Transport = (url, body) =>
    deps.fetch(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-sentry-envelope' },
      body,
      signal: AbortSignal.timeout(5_000),
    })

  const getMainReporter = () =>
    (reporter ??= new ErrorReporter(
      {
        dsn: site.errorDsn,
        environment: site.errorEnvironment,
        release: `vostrala@${context.version || 'unknown'}`,
        app: 'client',
        tags: { platform: context.platform, arch: context.arch },
        limit: { max: 20, windowMs: Infinity, dedupeMs: 60_000 },
        platform: 'node',
        secrets: () => secretSource(),
      },
      post,
    ))

  return {
    /** Adds facts about the client. Also replaces the reporter, so that its limit of reports starts again. */
    configureMainReporter(part: Partial<ReporterContext>) {
      context = { ...context, ...part }
      reporter = null
    },

    setReportUserSource(source: () => number | null) {
      userSource = source
    },

    /** `source` returns the tokens of all accounts on this machine. They are masked wherever a report contains them. */
    setReportSecretSource(source: () => readonly string[]) {
      secretSource = source
    },

    /** Sends a report. Returns the id of its event, or an empty string if nothing is sent. */
    captureMainError(report: MainErrorReport): string {
      const { error, message, stack, where = 'main', ...options } = report
      const current = getMainReporter()
      const user = userSource()
      current.setUser(isId(user) ? user : null)
      current.setTag('device_id', context.deviceId || undefined)
      const value =
        error === undefined && message !== undefined ? { name: 'Error', message, stack: stack ?? '' } : error
      return current.capture(value, { ...options, tags: { where }, fingerprint: errorFingerprint(report) })
    },
  }
}
