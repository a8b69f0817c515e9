/*
 * Resets stored settings once for each migration that hasn't been applied. The ids of applied
 * migrations are kept in the file's own content, which is changed in place; the result tells the
 * caller whether there is something to write.
 */
import { preferenceMigrations, type PreferenceMigration } from '../../bridge/preference-migrations'
import { isRecord, isText } from '../ipc/read'

export const appliedMigrations = (file: Record<string, unknown>): string[] => {
  const ids = file.appliedPreferenceMigrations
  return Array.isArray(ids) ? [...new Set(ids.filter((id): id is string => isText(id) && id !== ''))] : []
}

function reset(file: Record<string, unknown>, path: string) {
  // `notifications.corner` clears `corner` within `notifications`; `theme` has no second part and
  // clears the whole entry.
  const [top, member] = path.split('.') as [string, string | undefined]
  if (member === undefined) delete file[top]
  else if (isRecord(file[top])) delete file[top][member]
}

/** Resets settings for which an update has brought a migration. Returns true if there was any. */
export function migratePreferences(
  file: Record<string, unknown>,
  migrations: PreferenceMigration[] = preferenceMigrations,
): boolean {
  const applied = appliedMigrations(file)
  const due = migrations.filter(({ id, resetPrefs }) => resetPrefs?.length && !applied.includes(id))
  for (const { resetPrefs } of due) for (const path of resetPrefs!) reset(file, path)
  // Earlier ids stay in the list, or their migrations would run again on the next call.
  if (due.length > 0) file.appliedPreferenceMigrations = [...applied, ...due.map(({ id }) => id)]
  return due.length > 0
}
