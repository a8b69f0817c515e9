// Seams: what the frame asks of clubs.

/** Warns before a membership runs out in a room; returns what ends that. */
export const watchMembershipAlarm = () => (): void => {}
