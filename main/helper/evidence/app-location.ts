export type AppLocation =
  | 'translocated'
  | 'applications'
  | 'volume'
  | 'trash'
  | 'user_applications'
  | 'downloads'
  | 'temporary'
  | 'other'

const LOCATIONS: [AppLocation, RegExp][] = [
  ['translocated', /\/AppTranslocation\//],
  ['applications', /^\/Applications\//],
  ['volume', /^\/Volumes\//],
  ['trash', /^\/Users\/[^/]+\/\.Trash\//],
  ['user_applications', /^\/Users\/[^/]+\/Applications\//],
  ['downloads', /^\/Users\/[^/]+\/Downloads\//],
  ['temporary', /^\/(private\/)?var\/folders\//],
]

/** Returns in what kind of place on a Mac a path lies, without revealing the path. */
export const classifyAppLocation = (file: string): AppLocation =>
  LOCATIONS.find(([, pattern]) => pattern.test(file))?.[0] ?? 'other'
