/** Resets settings to their defaults. A client applies each id only once, so a changed migration needs a new id. */
export interface PreferenceMigration {
  id: string
  /** Names of settings in preferences.json, such as `theme` or `notifications.corner`. */
  resetPrefs?: string[]
  /** Keys of the page's local storage. */
  resetLocalStorage?: string[]
}

export const preferenceMigrations: PreferenceMigration[] = [
  { id: 'reset-network-latency-first-v1', resetLocalStorage: ['vostrala.network.latencyFirst'] },
]
