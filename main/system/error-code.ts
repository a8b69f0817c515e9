const NAME = /^[A-Z0-9_]{1,40}$/

/** Returns an exit code or a system's error name. Anything else could carry private text into a report. */
export const readErrorCode = (code: unknown): number | string | undefined =>
  Number.isSafeInteger(code) || (typeof code === 'string' && NAME.test(code))
    ? (code as number | string)
    : undefined

export const errorCodeOf = (error: unknown): number | string | undefined =>
  readErrorCode((error as { code?: unknown } | null | undefined)?.code)
