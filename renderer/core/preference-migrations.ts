import { preferenceMigrations } from '../../bridge/preference-migrations'

const APPLIED_KEY = 'vostrala.preferences.appliedMigrations'

function readApplied(text: string | null): Set<string> {
  let ids: unknown
  try {
    ids = JSON.parse(text ?? '[]')
  } catch {
    return new Set()
  }
  return new Set(Array.isArray(ids) ? ids.filter((id) => typeof id === 'string' && id !== '') : [])
}

/** Resets settings whose meaning an update has changed. This happens once for each installation. */
export function runPreferenceMigrations(storage?: Storage, migrations = preferenceMigrations): void {
  try {
    const local = storage ?? window.localStorage
    const applied = readApplied(local.getItem(APPLIED_KEY))
    for (const { id, resetLocalStorage: keys = [] } of migrations) {
      if (keys.length === 0 || applied.has(id)) continue
      for (const key of keys) local.removeItem(key)
      // Saved after each migration: if a later one fails, this one must not run again.
      local.setItem(APPLIED_KEY, JSON.stringify([...applied.add(id)]))
    }
  } catch (error) {
    console.warn('[preferences] 本地配置迁移未完成，下次启动重试', error)
  }
}
