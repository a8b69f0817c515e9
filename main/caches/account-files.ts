import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

const WRITE_DELAY = 2000

/** One record for each account: held in memory, written a little later in its account's folder. */
export function createAccountFiles<Cache>(
  name: string,
  folderOf: (accountId: number) => string,
  read: (value: unknown) => Cache,
) {
  const records = new Map<number, Cache>()
  const pending = new Set<number>()
  let timer: NodeJS.Timeout | null = null

  function load(accountId: number): unknown {
    try {
      return JSON.parse(readFileSync(path.join(folderOf(accountId), name), 'utf8'))
    } catch {
      return null
    }
  }

  function write(accountId: number) {
    const folder = folderOf(accountId)
    try {
      mkdirSync(folder, { recursive: true })
      // In place: a file that is cut short reads as empty, and the platform has it all.
      writeFileSync(path.join(folder, name), `${JSON.stringify(records.get(accountId))}\n`, { mode: 0o600 })
    } catch (error) {
      console.warn('[client] 保存本地缓存失败', error)
    }
  }

  function flush() {
    if (timer) clearTimeout(timer)
    timer = null
    for (const accountId of pending) write(accountId)
    pending.clear()
  }

  return {
    get(accountId: number): Cache {
      const known = records.get(accountId) ?? read(load(accountId))
      records.set(accountId, known)
      return known
    },
    set(accountId: number, record: Cache): Cache {
      records.set(accountId, record)
      pending.add(accountId)
      // Later changes don't move the write, or a busy chat would never reach the disk.
      timer ??= setTimeout(flush, WRITE_DELAY).unref()
      return record
    },
    flush,
    /** Without this, a removed account's folder would come back with its next write. */
    keepOnly(accountIds: ReadonlySet<number>) {
      for (const accountId of pending) if (!accountIds.has(accountId)) pending.delete(accountId)
    },
  }
}
