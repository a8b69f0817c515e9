import type { Router } from 'vue-router'

export function isAtClub(router: Router, clubId: number): boolean {
  const { name, query } = router.currentRoute.value
  return name === 'clubs' && query.club === String(clubId)
}

/** Opens the club's page. Returns false if it isn't shown, because a guard may refuse or redirect the navigation. */
export async function goToClub(router: Router, clubId: number): Promise<boolean> {
  try {
    if (!isAtClub(router, clubId)) await router.push({ name: 'clubs', query: { club: String(clubId) } })
    return isAtClub(router, clubId)
  } catch {
    return false
  }
}
