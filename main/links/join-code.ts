import type { JoinCode } from '../../bridge'
import { isId } from '../ipc/read'

const LONGEST_TEXT = 2000
const ROOM = /\[\[vsl:([A-Za-z\d]{4,12}):([\w-]{0,32})\]\]/
const GATHERING = /\[\[vslg:(\d{1,18})-(\d{1,18}):\]\]/

/** Finds the code in a text that users share. Other words may stand around it. */
export function parseJoinCode(text: string): JoinCode | null {
  if (text.length > LONGEST_TEXT) return null
  const room = ROOM.exec(text)
  if (room) return { kind: 'room', roomCode: room[1]!.toUpperCase(), password: room[2]! }
  const gathering = GATHERING.exec(text)
  const [clubId, gatheringId] = [Number(gathering?.[1]), Number(gathering?.[2])]
  return isId(clubId) && isId(gatheringId) ? { kind: 'gathering', clubId, gatheringId } : null
}
