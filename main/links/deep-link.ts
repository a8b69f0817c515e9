import type { DeepLink } from '../../bridge'

const SCHEME = /^vostrala:\/\//i
const ROOM_CODE = /^[a-z\d]{4,12}$/i
// Punctuation may follow an event's name, as at the end of a sentence, but no letter, digit, hyphen or underscore.
const EVENT_SLUG = /^[a-z\d]+(?:-[a-z\d]+)*(?![\w-])/

/** Whether a text has the form of an order number, in links and in calls from the page. */
export const isOrderNumber = (text: string) => /^[\w-]{1,128}$/.test(text)

/** The link among a start's arguments. */
export const findDeepLink = (args: string[]) => args.find((argument) => SCHEME.test(argument))

function readRoomCode(text: string): string | null {
  const code = text.trim()
  return ROOM_CODE.test(code) ? code.toUpperCase() : null
}

function readEventSlug(text: string): string | null {
  const slug = EVENT_SLUG.exec(text.toLowerCase())?.[0]
  return slug && slug.length <= 80 ? slug : null
}

/** Reads a link. Any page or program can make one, so a link that isn't exactly right gives null. */
export function parseDeepLink(text: string): DeepLink | null {
  if (!SCHEME.test(text) || !URL.canParse(text)) return null
  const url = new URL(text)
  const isPlain = !url.username && !url.password && !url.port
  const isBare = isPlain && !url.search && !url.hash
  const path = url.pathname.replace(/^\/+/, '')

  switch (url.hostname.toLowerCase()) {
    case 'open':
      return { kind: 'open' }
    case 'realname':
      return isBare && url.pathname === '/return' ? { kind: 'realname' } : null
    case 'payment': {
      const orderNo = url.searchParams.get('order_no') ?? ''
      const isReturn = isPlain && url.pathname === '/return' && isOrderNumber(orderNo)
      return isReturn ? { kind: 'payment', orderNo } : null
    }
    case 'room': {
      const roomCode = readRoomCode(path)
      return roomCode ? { kind: 'room', roomCode } : null
    }
    case 'event': {
      const slug = isBare ? readEventSlug(path) : null
      return slug ? { kind: 'event', slug } : null
    }
    default:
      return null
  }
}
