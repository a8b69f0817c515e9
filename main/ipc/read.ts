/** Small checks for values that a page has sent. A value that has passed is trusted from then on. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const isText = (value: unknown): value is string => typeof value === 'string'

/** Ids of accounts, rooms, conversations. */
export const isId = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0
