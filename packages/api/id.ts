/** What the server numbers its records with. */
export const isId = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0
