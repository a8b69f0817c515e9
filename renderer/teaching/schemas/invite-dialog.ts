import { defineSchema } from './schema'

export const inviteDialog = defineSchema({
  fields: {
    clubs: [],
    copied: false,
    error: '',
    friends: [],
    modal: false,
    outcome: null,
    overflow: false,
    pickedClubs: null,
    pickedUsers: null,
    preparing: false,
    search: '',
    sending: false,
    total: 0,
  },
  actions: ['close', 'clubName', 'copyInvite', 'presenceText', 'send', 'toggleClub', 'toggleUser'],
})
