// Seams: what the frame asks of the two tours. Neither opens yet.

/** Each closes its tour when it is open, and records it as seen or as completed. */
export const finishSoftwareOnboarding = (_completed = false): void => {}
export const finishRoomOnboarding = (_completed = false): void => {}

/** Starts the tour through the client for a user who hasn't met it, once it may. Ends with the calling view. */
export function watchSoftwareOnboarding(
  _userId: () => number | undefined,
  _mayStart: () => boolean,
  _includeEvents: () => boolean,
): void {}
