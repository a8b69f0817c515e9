import type { Component } from 'vue'
import { ProfileView as loadProfileView } from '../../profile'
import { RoomView as loadRoomView } from '../../rooms'

export let RoomView: Component
export let ProfileView: Component

/**
 * Called before the tour starts, because the coach places its card only once for each step, by the elements that exist
 * then. This isn't a top-level `await`: the bundler would then split the client's first script into eighty files.
 */
export async function loadRoomTourViews(): Promise<void> {
  const [room, profile] = await Promise.all([loadRoomView(), loadProfileView()])
  RoomView = room.default
  ProfileView = profile.default
}
