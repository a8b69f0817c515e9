import { onScopeDispose } from 'vue'
import { accountEpoch } from './account-epoch'
import type { ChangeDomain } from './resource-names'

interface Registration {
  domains: readonly string[]
  refresh: () => unknown
}
const registrations = new Set<Registration>()

/**
 * Calls `refresh` each time `notifyResourceChange` announces a change in one of the domains, until the calling scope
 * ends. Changes that `changeResource` writes into the cache are not announced.
 */
export function onResourceChange(domains: readonly ChangeDomain[], refresh: () => unknown): void {
  const registration = { domains, refresh }
  registrations.add(registration)
  onScopeDispose(() => registrations.delete(registration))
}

/** Calls the functions that are registered for one of these domains. Null calls all of them. */
export function notifyResourceChange(domains: readonly string[] | null): void {
  const epoch = accountEpoch.value
  for (const registration of registrations) {
    if (domains && !registration.domains.some((domain) => domains.includes(domain))) continue
    queueMicrotask(async () => {
      if (epoch !== accountEpoch.value || !registrations.has(registration)) return
      try {
        await registration.refresh()
      } catch {
        // The screen that registered `refresh` shows the error itself.
      }
    })
  }
}
