/** A setting that an update must bring back to its default once. Ids are never reused; a changed one gets a new id. */
export interface PreferenceMigration {
  id: string
  /** Paths in preferences.json, of one or two segments. */
  resetPrefs?: string[]
  /** Keys of the page's local storage. */
  resetLocalStorage?: string[]
}

export const preferenceMigrations: PreferenceMigration[] = [
  { id: 'reset-network-latency-first-v1', resetLocalStorage: ['vostrala.network.latencyFirst'] },
]
