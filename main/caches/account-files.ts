import path from 'node:path'
import { readTextSync } from '../system/locked-files'
import { createSaver } from '../system/saver'
import { writeFileAtomicSync } from '../system/write-json'

const WRITE_DELAY = 2000

/** One record for each account: held in memory, written a little later in its account's folder. */
export function createAccountFiles<Cache>(
  name: string,
  folderOf: (accountId: number) => string,
  read: (value: unknown) => Cache,
) {
  const records = new Map<number, Cache>()
  const pending = new Set<number>()
  const saver = createSaver({ delay: WRITE_DELAY, write: writePending, failure: '[client] 保存本地缓存失败' })
  const fileOf = (accountId: number) => path.join(folderOf(accountId), name)

  function load(accountId: number): unknown {
    try {
      return JSON.parse(readTextSync(fileOf(accountId)))
    } catch {
      return null
    }
  }

  /** One account's failure doesn't hold up the others. */
  function writePending() {
    let failure: unknown
    for (const accountId of pending) {
      try {
        writeFileAtomicSync(fileOf(accountId), `${JSON.stringify(records.get(accountId))}\n`)
        pending.delete(accountId)
      } catch (error) {
        failure = error
      }
    }
    if (failure) throw failure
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
      saver.saveSoon()
      return record
    },
    flush: saver.flush,
    /** Without this, a removed account's folder would come back with its next write. */
    keepOnly(accountIds: ReadonlySet<number>) {
      for (const accountId of pending) if (!accountIds.has(accountId)) pending.delete(accountId)
    },
  }
}
