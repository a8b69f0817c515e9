export { servePreferenceChannels } from './channels'
export { createKeychain } from './keychain'
export { createPreferencesStore, type PreferencesStore } from './store'
export { readWindowState, type WindowState } from './read'
