import { writeStored } from '../../core/stored'

const KEY = 'vostrala.voice.voicedRooms'
const KEPT = 20

/** The latest rooms in which voice was used on this machine; null when that can't be read. */
export function readVoicedRooms(): number[] | null {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) || '[]')
    return Array.isArray(stored) ? stored.filter((id) => typeof id === 'number') : []
  } catch {
    return null
  }
}

export function rememberVoicedRoom(roomId: number): void {
  const rooms = readVoicedRooms()
  if (rooms && !rooms.includes(roomId)) writeStored(KEY, JSON.stringify([...rooms, roomId].slice(-KEPT)))
}

/** Returns null if the list of rooms can't be read. */
export const wasRoomVoiced = (roomId: number): boolean | null => readVoicedRooms()?.includes(roomId) ?? null
