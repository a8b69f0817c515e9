import type { ClubMembership } from '@vostrala/api/records/session'

/** A membership that ended longer ago than this causes no warning. */
const LOOK_BACK_MS = 600_000

/** Each warning is given once for each end of a membership. An empty `label` means that the membership has run out. */
const warnings = [
  { ms: 600_000, sound: 'warning_10_vip', label: '10 分钟' },
  { ms: 300_000, sound: 'warning_5_vip', label: '5 分钟' },
  { ms: 0, sound: 'warning_end_vip', label: '' },
] as const
export type WarningSound = (typeof warnings)[number]['sound']

/** Returns the membership that ends last, or undefined. A club that has banned the user doesn't count. */
export function lastingMembership(memberships: readonly ClubMembership[]) {
  let latest: { club_id: number; access_until: string; end: number } | undefined
  for (const { club_id, access_until, banned_at } of memberships) {
    if (!access_until || banned_at) continue
    const end = Date.parse(access_until)
    if (end > (latest?.end ?? -Infinity)) latest = { club_id, access_until, end }
  }
  return latest
}

/** Returns the warning that is due now. Undefined if there is none, or if `fired` holds its key. */
export function dueWarning(memberships: readonly ClubMembership[], now: number, fired: readonly string[]) {
  const membership = lastingMembership(memberships)
  if (!membership || membership.end < now - LOOK_BACK_MS) return undefined
  const warning = warnings.findLast(({ ms }) => membership.end - now <= ms)
  if (!warning) return undefined
  const key = `${membership.club_id}:${membership.access_until}:${warning.ms}`
  return fired.includes(key) ? undefined : { ...warning, key, membership }
}
