export { createKeychain } from './keychain'
export { createPreferencesStore, type PreferencesStore } from './store'
export type { WindowState } from './read'
