/** The cloud room that this client has just created: its host is offered a first server without asking for it. */
let created: number | null = null

export function markCreatedCloudRoom(roomId: number): void {
  created = roomId
}

export function clearCreatedCloudRoom(): void {
  created = null
}

/** True once for the marked room. */
export function takeCreatedCloudRoom(roomId: number): boolean {
  if (created !== roomId) return false
  created = null
  return true
}
