import type { Call } from './call'

interface LoggedRequest {
  method: string
  path: string
  query: Record<string, string>
  headers: Record<string, unknown>
  body: Record<string, unknown>
  /** 0 while the call is still running. */
  status: number
}

const KEPT = 1_000

/** Keeps the last requests, and logs each unknown route once. */
export function createJournal(log: (line: string) => void) {
  const requests: LoggedRequest[] = []
  const unknown = new Set<string>()
  return {
    requests,
    unknown: unknown as ReadonlySet<string>,
    begin({ method, path, query, headers, body }: Call): LoggedRequest {
      const entry = { method, path, query: Object.fromEntries(query), headers, body, status: 0 }
      requests.push(entry)
      if (requests.length > KEPT) requests.shift()
      return entry
    },
    missing({ method, path }: Call) {
      const route = `${method} ${path.replace(/\/\d+(?=\/|$)/g, '/{id}')}`
      if (unknown.size >= KEPT || unknown.has(route)) return
      unknown.add(route)
      log(`no answer yet for ${route}`)
    },
  }
}

export type Journal = ReturnType<typeof createJournal>
