import { defineSchema } from './schema'

export const socialPreferencesSettings = defineSchema({
  fields: {
    cornerOptions: [],
    error: '',
    loaded: false,
    loading: false,
    notificationMode: '',
    notificationModes: [],
    notificationPrefs: {},
    savingKeys: null,
    savingNotifications: false,
    sendOptions: [],
    sideOptions: [],
  },
  actions: [
    'load',
    'myMessageSide',
    'preferences',
    'savePreference',
    'sendShortcut',
    'setNotificationCorner',
    'setNotificationMode',
  ],
})
