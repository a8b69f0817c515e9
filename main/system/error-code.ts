const NAME = /^[A-Z0-9_]{1,40}$/

/** An exit code or a system's error name; anything else could carry text that belongs into no report. */
export const readErrorCode = (code: unknown): number | string | undefined =>
  Number.isSafeInteger(code) || (typeof code === 'string' && NAME.test(code))
    ? (code as number | string)
    : undefined

export const errorCodeOf = (error: unknown): number | string | undefined =>
  readErrorCode((error as { code?: unknown } | null | undefined)?.code)
