// Seams: what pages ask of the tours. There is no tour to show yet, so none of these takes the guide lock, marks it as
// shown or sets `roomOnboardingOpen`, which would hide the page behind nothing.

/** Opens the tour through the client for the user, also when they have seen it before. */
export function startSoftwareOnboarding(_userId: number, _includeEvents: boolean): void {}

/** Opens the room tour for the user, also when they have seen it before. */
export function startRoomOnboarding(
  _userId: number | undefined,
  _keyOnly?: boolean,
  _returnPath?: string,
): void {}

/** Opens it for a user who hasn't met it, once it may. Ends with the calling view. */
export function watchRoomOnboarding(
  _userId: () => number | undefined,
  _mayStart: () => boolean,
  _returnPath?: () => string,
): void {}
