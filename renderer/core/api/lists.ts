/**
 * The server leaves a list without entries out, or sends null for it. Whoever reads a reply names its lists here, so
 * that no view has to ask whether one is there.
 */
export function withLists<T extends object, K extends keyof T>(reply: T, ...names: K[]) {
  const lists = names.map((name) => [name, reply[name] ?? []])
  return { ...reply, ...Object.fromEntries(lists) } as Omit<T, K> & { [P in K]-?: NonNullable<T[P]> }
}
