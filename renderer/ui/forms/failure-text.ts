/** Why something failed, for the user. What the browser itself says, as of a server out of reach, is English. */
export const failureText = (failure: unknown, otherwise: string): string =>
  failure instanceof Error && !(failure instanceof TypeError) && failure.message ? failure.message : otherwise
