/**
 * Records name their pictures by path, because the same server answers under several addresses
 * (the mapped API host, loopback in tests). Each receiver gets them with the address it uses.
 */
export function toWire(value: unknown, origin: string): string {
  return JSON.stringify(value, (_key, member: unknown) =>
    typeof member === 'string' && member.startsWith('/media/') ? origin + member : member,
  )
}
