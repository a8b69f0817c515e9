/**
 * Records name their pictures by path, because this server answers under several addresses (the mapped API host,
 * loopback in tests). Each client gets the pictures with the address that it uses itself.
 */
export function toWire(value: unknown, origin: string): string {
  return JSON.stringify(value, (_key, member: unknown) =>
    typeof member === 'string' && member.startsWith('/media/') ? origin + member : member,
  )
}
