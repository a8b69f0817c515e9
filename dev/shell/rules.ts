import type { Protocol } from './cdp'

export type RequestPattern = Protocol.Fetch.RequestPattern

let refresh = () => {}

/** Sets the function that is called when a session has changed which requests the browser must report. */
export const onRulesChanged = (listener: () => void) => void (refresh = listener)
export const rulesChanged = () => refresh()
