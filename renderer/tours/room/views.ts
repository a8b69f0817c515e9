import type { Component } from 'vue'
import { ProfileView as loadProfileView } from '../../profile'
import { RoomView as loadRoomView } from '../../rooms'

export let RoomView: Component
export let ProfileView: Component

/**
 * Loads the views before the tour starts. The coach places its card only once for each step, so the views must be there
 * by then. A top-level `await` could do this, too, but would split the client's first script into eighty files.
 */
export async function loadRoomTourViews(): Promise<void> {
  const [room, profile] = await Promise.all([loadRoomView(), loadProfileView()])
  RoomView = room.default
  ProfileView = profile.default
}
