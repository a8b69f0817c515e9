/**
 * Adds empty lists to a reply, because the server omits a list without entries or sends null for it. With this, no view
 * has to check whether a list exists.
 */
export function withLists<T extends object, K extends keyof T>(reply: T, ...names: K[]) {
  const lists = names.map((name) => [name, reply[name] ?? []])
  return { ...reply, ...Object.fromEntries(lists) } as Omit<T, K> & { [P in K]-?: NonNullable<T[P]> }
}
