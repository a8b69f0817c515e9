import { defineSchema } from './schema'

export const roomList = defineSchema({
  fields: {
    activeRoom: null,
    expanded: {},
    memberError: {},
    memberLoading: {},
    members: {},
    needsRoomRealname: false,
    viewingPlayer: 0,
  },
  actions: [
    'createdAgo',
    'dateTime',
    'gameLogo',
    'gameName',
    'joinable',
    'loadMembers',
    'memberTitle',
    'openStream',
    'points',
    'requireRoomRealname',
    'roomVisual',
    'toggleMembers',
  ],
})
