/** Which sources a client was made from; goes into diagnostic reports. */
export interface BuildInfo {
  revision: string
  builtAt: string
  /** The sources had changes beyond that revision. */
  modified: boolean
}

/** The build writes this in; tests run the sources as they are. */
export const buildInfo: BuildInfo = import.meta.env.BUILD_INFO ?? {
  revision: '',
  builtAt: '',
  modified: true,
}
