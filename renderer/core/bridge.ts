import type { MainWindowBridge } from '../../bridge'

declare global {
  interface Window {
    /** Put there by the bridge script before the page starts. */
    vostrala: MainWindowBridge
  }
}

/** The machine, as this page may use it. Read on each use, so that tests can put their own in its place. */
export const bridge = (): MainWindowBridge => window.vostrala
