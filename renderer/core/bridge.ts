import type { MainWindowBridge } from '../../bridge'

declare global {
  interface Window {
    /** Set by the bridge script before the page starts. */
    vostrala: MainWindowBridge
  }
}

/** The functions of the machine that this page may use. Read at each use, so that tests can replace them. */
export const bridge = (): MainWindowBridge => window.vostrala
