/*
 * Gives each room of the list the same look, logo and age. The member actions are `refused`, so
 * nothing here fills the member records.
 */
import { ref } from 'vue'
import { eventCover, gameLogo } from '../demo/pictures'
import { refused } from '../scope/guards'
import type { DemoMembers } from '../scope/world'

export const roomList = (): DemoMembers<'RoomList'> => ({
  // The quotes from `JSON.stringify` keep brackets or spaces in the address from ending `url()`
  // early.
  roomVisual: () => ({
    '--room-from': '#7c3aed',
    '--room-to': '#24183c',
    '--room-cover': `url(${JSON.stringify(eventCover)})`,
  }),
  gameLogo: () => gameLogo,
  joinable: () => true,
  createdAgo: () => '刚刚',
  expanded: ref({}),
  members: ref({}),
  memberLoading: ref({}),
  memberError: ref({}),
  toggleMembers: refused,
  loadMembers: refused,
})
