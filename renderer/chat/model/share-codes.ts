export interface BoardingCode {
  roomCode: string
  /** Empty when the room has none. */
  password: string
}

// The main process looks for the same codes on the clipboard: main/links/join-code.ts.
const BOARDING_CODE = /\[\[vsl:([A-Za-z\d]{4,12}):([\w-]{0,32})\]\]/
const LONGEST_TEXT = 2000

export function normalizeRoomCode(value: unknown): string | null {
  const code = typeof value === 'string' ? value.trim() : ''
  return /^[A-Za-z\d]{4,12}$/.test(code) ? code.toUpperCase() : null
}

/** Leaves out a password that the code can't contain. The guest is asked for the password then. */
const formatBoardingCode = (roomCode: string, password?: string | null): string =>
  `[[vsl:${roomCode}:${password && /^[\w-]{1,32}$/.test(password) ? password : ''}]]`

export function parseBoardingCode(text: unknown): BoardingCode | null {
  const found = typeof text === 'string' && text.length <= LONGEST_TEXT && BOARDING_CODE.exec(text)
  return found ? { roomCode: found[1]!.toUpperCase(), password: found[2]! } : null
}

const DEFAULT_TEMPLATE =
  '【沃斯拉】{俱乐部}开车了，房名：{房名}。\n复制这条信息，打开【沃斯拉】客户端即可上车。{链接}\n\n{上车码}'

export function buildRoomInviteText(room: {
  template?: string | null
  club?: string | null
  title: string
  game: string
  roomCode: string
  /** The address on the website at which the room can be joined. May be empty. */
  siteUrl: string
  password?: string | null
}): string {
  const template = room.template?.trim() ? room.template : DEFAULT_TEMPLATE
  const boardingCode = formatBoardingCode(room.roomCode, room.password)
  const values = new Map([
    ['{俱乐部}', room.club ?? ''],
    ['{房名}', room.title],
    ['{游戏}', room.game],
    ['{房间号}', room.roomCode],
    ['{链接}', room.siteUrl],
    ['{上车码}', boardingCode],
  ])
  // All placeholders are replaced in one pass by a function, because a title may itself contain a placeholder or "$&".
  const text = template.replace(/\{[\p{L}\p{N}_]{1,16}\}/gu, (placeholder, at: number) => {
    const value = values.get(placeholder) ?? placeholder
    if (placeholder !== '{链接}' || !value) return value
    // Other chat programs treat text directly beside a link as a part of the link, so spaces are added.
    const before = /[A-Za-z\d]/.test(template.charAt(at - 1)) ? ' ' : ''
    const after = /\S/.test(template.charAt(at + placeholder.length)) ? ' ' : ''
    return before + value + after
  })
  return text.includes(boardingCode) ? text : `${text}\n${boardingCode}`
}

export function buildGatheringInviteText(gathering: {
  club: string
  playstyle: string
  intensity: string
  game: string
  when: string
  joined: number | string
  maxPlayers: number | string
  clubId: number
  gatheringId: number
}): string {
  const { club, playstyle, intensity, game, when, joined, maxPlayers, clubId, gatheringId } = gathering
  return [
    `【沃斯拉】${club}组了个局：「${playstyle} · ${intensity}」（${game}），${when} 开始，已有 ${joined}/${maxPlayers} 人报名。`,
    '复制这条信息，打开【沃斯拉】客户端即可报名。',
    '',
    `[[vslg:${clubId}-${gatheringId}:]]`,
  ].join('\n')
}
