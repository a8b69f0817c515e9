/** The sources from which the client was built. Diagnostic reports contain this. */
export interface BuildInfo {
  revision: string
  builtAt: string
  /** Whether the sources had changes that weren't committed. */
  modified: boolean
}

/** The build fills in `BUILD_INFO`. It is missing in tests, which run the sources directly. */
export const buildInfo: BuildInfo = import.meta.env.BUILD_INFO ?? {
  revision: '',
  builtAt: '',
  modified: true,
}
