import { defineSchema } from './schema'

export const leaderboardView = defineSchema({
  fields: {
    ahead: null,
    around: null,
    board: null,
    boardRef: null,
    clubId: null,
    error: null,
    exportError: '',
    exporting: false,
    game: null,
    loading: null,
    me: null,
    medalGame: null,
    period: null,
    viewing: 0,
  },
  actions: ['clubName', 'clubs', 'exportImage', 'gameList', 'hours', 'isMe', 'points', 'rankTone'],
})
