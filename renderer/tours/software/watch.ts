import { offerWhenQuiet, softwareOnboarding, startSoftwareOnboarding } from '../../teaching'

/** The page must not change for this long before the tour opens over it. */
const QUIET_MS = 1_500

/** Opens the tour for a user who hasn't seen it, as soon as `mayStart` allows it. Ends with the caller's scope. */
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
