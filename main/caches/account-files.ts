import path from 'node:path'
import { readTextSync } from '../system/locked-files'
import { createSaver, type Saver } from '../system/saver'

const WRITE_DELAY = 2000

/** Keeps one record for each account in memory, and writes changes to the account's folder a little later. */
export function createAccountFiles<Cache>(
  name: string,
  folderOf: (accountId: number) => string,
  read: (value: unknown) => Cache,
) {
  const records = new Map<number, Cache>()
  const savers = new Map<number, Saver>()
  const fileOf = (accountId: number) => path.join(folderOf(accountId), name)

  function load(accountId: number): unknown {
    try {
      return JSON.parse(readTextSync(fileOf(accountId)))
    } catch {
      return null
    }
  }

  function saverOf(accountId: number): Saver {
    const saver =
      savers.get(accountId) ??
      createSaver({
        file: () => fileOf(accountId),
        text: () => `${JSON.stringify(records.get(accountId))}\n`,
        delay: WRITE_DELAY,
        failure: '[client] 保存本地缓存失败',
      })
    savers.set(accountId, saver)
    return saver
  }

  return {
    get(accountId: number): Cache {
      const known = records.get(accountId) ?? read(load(accountId))
      records.set(accountId, known)
      return known
    },
    set(accountId: number, record: Cache): Cache {
      records.set(accountId, record)
      saverOf(accountId).saveSoon()
      return record
    },
    flush() {
      for (const saver of savers.values()) saver.flush()
    },
    /** Drops unwritten changes of all other accounts. Writing them would create the removed folders again. */
    keepOnly(accountIds: ReadonlySet<number>) {
      for (const [accountId, saver] of savers) if (!accountIds.has(accountId)) saver.forget()
    },
  }
}
