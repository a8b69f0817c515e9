/** Whether a value is a valid id of a record on the server. */
export const isId = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0
