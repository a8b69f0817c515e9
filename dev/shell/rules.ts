import type { Protocol } from './cdp'

export type RequestPattern = Protocol.Fetch.RequestPattern

let refresh = () => {}

/** Sessions change what the browser must ask about; whoever talks to the browser hears of it here. */
export const onRulesChanged = (listener: () => void) => void (refresh = listener)
export const rulesChanged = () => refresh()
