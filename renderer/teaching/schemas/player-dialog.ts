import { defineSchema } from './schema'

export const playerDialog = defineSchema({
  fields: {
    actionError: '',
    busy: false,
    composing: false,
    confirmBlock: false,
    friendMessage: '',
    friendSent: false,
    isMe: null,
    loadError: null,
    passportCopied: false,
    profile: null,
    rated: null,
    ratings: null,
    reputation: null,
    showRatings: null,
    stewardClubs: [],
    visible: null,
    wornMedals: null,
  },
  actions: ['copyPassportId', 'hours', 'points', 'sendFriendRequest', 'startStewardChat', 'toggleBlock'],
})
