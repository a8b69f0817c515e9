/*
 * Collects facts about the page and about error events for reports. Property names come from fixed
 * lists, because browser objects keep most of their values in inherited getters, which spreading
 * would not copy. `pick` reads a list from one object and `narrow` does the same for an object
 * nested in it. Both turn a failing getter into a marker, so one broken property doesn't cost the
 * rest.
 */
import { attempt, isCookieKey, safeSerialize, type Json } from './serialize'

/**
 * `trim` is needed because the multi-line lists begin and end with a line break, which would
 * otherwise give an empty name at each end.
 */
const words = (text: string) => text.trim().split(/\s+/)

const navigatorKeys = words(`
  userAgent appVersion appName appCodeName platform vendor vendorSub product productSub language
  languages cookieEnabled onLine hardwareConcurrency deviceMemory maxTouchPoints pdfViewerEnabled
  doNotTrack webdriver
`)
const userAgentDataKeys = words(`
  brands mobile platform architecture bitness model platformVersion uaFullVersion fullVersionList
  wow64
`)
const connectionKeys = words('type effectiveType downlink downlinkMax rtt saveData')
const locationKeys = words('href origin protocol host hostname port pathname search hash')
const documentKeys = words(
  'URL documentURI baseURI referrer readyState visibilityState hidden characterSet compatMode',
)
const screenKeys = words(
  'width height availWidth availHeight availLeft availTop colorDepth pixelDepth isExtended',
)
const windowKeys = words(`
  innerWidth innerHeight outerWidth outerHeight devicePixelRatio screenX screenY isSecureContext
  crossOriginIsolated
`)
const eventKeys = words(`
  type message filename lineno colno error detail reason promise timeStamp isTrusted bubbles
  cancelable composed defaultPrevented eventPhase cancelBubble returnValue target currentTarget
  srcElement
`)

/** Returns the properties in `keys` that exist. If a getter throws, a marker stands in place of its value. */
function pick(source: object, keys: readonly string[]): Record<string, unknown> {
  // `in` also finds inherited properties. Names that this browser lacks are left out instead of
  // appearing as undefined.
  const present = keys.filter((key) => key in source && !isCookieKey(key))
  return Object.fromEntries(
    present.map((key) => [key, attempt(() => (source as Record<string, unknown>)[key])]),
  )
}

/** Returns one property of `source`, reduced to `keys`. If it can't be read, returns the marker from `attempt`. */
function narrow(source: object, key: string, keys: readonly string[]): Record<string, unknown> {
  const member = attempt(() => (source as Record<string, unknown>)[key])
  if (typeof member !== 'object' || member === null) return {}
  // A marker is kept whole. Picking `keys` from it would drop the reason for the failure.
  return { [key]: '$unavailable' in member ? member : pick(member, keys) }
}

export function snapshotBrowserEnvironment() {
  return {
    navigator: {
      ...pick(navigator, navigatorKeys),
      ...narrow(navigator, 'userAgentData', userAgentDataKeys),
      ...narrow(navigator, 'connection', connectionKeys),
    },
    location: pick(location, locationKeys),
    document: pick(document, documentKeys),
    screen: { ...pick(screen, screenKeys), ...narrow(screen, 'orientation', ['type', 'angle']) },
    window: pick(window, windowKeys),
    timezone: attempt(() => ({
      ...Intl.DateTimeFormat().resolvedOptions(),
      offset_minutes: new Date().getTimezoneOffset(),
    })),
  }
}

/**
 * The event's own properties are added to the list, so fields that a script has set on it are
 * reported too. The set keeps a name that is in both from being read twice.
 */
export function describeErrorEvent(event: Event): Json {
  return safeSerialize(pick(event, [...new Set([...eventKeys, ...Object.getOwnPropertyNames(event)])]))
}
