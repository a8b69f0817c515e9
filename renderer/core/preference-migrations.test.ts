import { beforeEach, expect, test, vi } from 'vitest'
import { runPreferenceMigrations } from './preference-migrations'

const APPLIED = 'vostrala.preferences.appliedMigrations'
const migrations = [
  { id: 'first', resetLocalStorage: ['a', 'b'] },
  { id: 'elsewhere', resetPrefs: ['theme'] },
  { id: 'second', resetLocalStorage: ['c'] },
]

beforeEach(() => {
  localStorage.clear()
  for (const key of ['a', 'b', 'c', 'kept']) localStorage.setItem(key, '1')
})

test.each([
  ['nothing', null, ['kept'], ['first', 'second']],
  ['broken text', '["first', ['kept'], ['first', 'second']],
  ['an object', '{"first":1}', ['kept'], ['first', 'second']],
  ['one of them, between rubbish', '["",5,"first"]', ['a', 'b', 'kept'], ['first', 'second']],
])('after %s was recorded, the others run', (_case, recorded, left, applied) => {
  if (recorded) localStorage.setItem(APPLIED, recorded)
  runPreferenceMigrations(localStorage, migrations)
  expect(['a', 'b', 'c', 'kept'].filter((key) => localStorage.getItem(key))).toEqual(left)
  expect(JSON.parse(localStorage.getItem(APPLIED)!)).toEqual(applied)
})

test('storage that refuses stops the run and not the page; what was recorded stays', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const values = new Map<string, string>()
  const storage = {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => values.set(key, value),
    removeItem(key: string) {
      if (key === 'c') throw new Error('denied')
    },
  } as unknown as Storage
  runPreferenceMigrations(storage, migrations)
  expect(values.get(APPLIED)).toBe('["first"]')
  expect(warn).toHaveBeenCalledOnce()
  warn.mockRestore()
})
