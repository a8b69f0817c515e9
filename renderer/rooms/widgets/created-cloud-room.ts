/** The cloud room that this client has just created. Its page opens the dialog for a first cloud host by itself. */
let created: number | null = null

export function markCreatedCloudRoom(roomId: number): void {
  created = roomId
}

export function clearCreatedCloudRoom(): void {
  created = null
}

/** Returns true if this is the marked room, and removes the mark. */
export function takeCreatedCloudRoom(roomId: number): boolean {
  if (created !== roomId) return false
  created = null
  return true
}
