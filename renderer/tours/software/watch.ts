import { offerWhenQuiet, softwareOnboarding, startSoftwareOnboarding } from '../../teaching'

/** The window must stand still for this long before the tour covers it. */
const QUIET_MS = 1_500

/** Opens the tour for a user who hasn't met it, once it may. Ends with the caller's scope. */
export function watchSoftwareOnboarding(
  userId: () => number | undefined,
  mayStart: () => boolean,
  includeEvents: () => boolean,
): void {
  offerWhenQuiet(softwareOnboarding, {
    userId,
    mayStart,
    quietMs: QUIET_MS,
    start: (id) => startSoftwareOnboarding(id, includeEvents()),
  })
}
