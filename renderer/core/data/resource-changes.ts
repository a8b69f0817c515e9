import { onScopeDispose } from 'vue'
import { accountEpoch } from './account-epoch'
import type { ChangeDomain } from './resource-names'

interface Registration {
  domains: readonly string[]
  refresh: () => unknown
}
const registrations = new Set<Registration>()

/**
 * Runs the refresh after each change of one of the domains that `notifyResourceChange` announces, for as long as the
 * calling scope lives. What `changeResource` writes into the cache is not announced.
 */
export function onResourceChange(domains: readonly ChangeDomain[], refresh: () => unknown): void {
  const registration = { domains, refresh }
  registrations.add(registration)
  onScopeDispose(() => registrations.delete(registration))
}

/** Announces changes to those who registered for them; null reaches everybody. */
export function notifyResourceChange(domains: readonly string[] | null): void {
  const epoch = accountEpoch.value
  for (const registration of registrations) {
    if (domains && !registration.domains.some((domain) => domains.includes(domain))) continue
    queueMicrotask(async () => {
      if (epoch !== accountEpoch.value || !registrations.has(registration)) return
      try {
        await registration.refresh()
      } catch {
        // The screen that refreshes shows its own failure.
      }
    })
  }
}
