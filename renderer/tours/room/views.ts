import type { Component } from 'vue'
import { ProfileView as loadProfileView } from '../../profile'
import { RoomView as loadRoomView } from '../../rooms'

export let RoomView: Component
export let ProfileView: Component

/**
 * Before the tour starts: the coach places its card once for each step, by what it finds then. Not awaited while this
 * module loads, which would make the bundler cut the client's first script into eighty.
 */
export async function loadRoomTourViews(): Promise<void> {
  const [room, profile] = await Promise.all([loadRoomView(), loadProfileView()])
  RoomView = room.default
  ProfileView = profile.default
}
