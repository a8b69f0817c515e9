import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import type { ChatCache } from '../../bridge'
import { abandonWrites } from '../system/write-json'
import { createAccountFiles } from './account-files'
import { readChatCache, readPeopleCache } from './read'

export type AccountCaches = ReturnType<typeof createAccountCaches>

/** What the page wants to find again after a restart, for each account that signed in here. */
export function createAccountCaches({ directory }: { directory: () => string }) {
  const root = () => path.join(directory(), 'account-cache')
  const folderOf = (accountId: number) => path.join(root(), String(accountId))
  const chat = createAccountFiles<ChatCache>('chat.json', folderOf, (value) => ({
    cursor: null,
    conversations: [],
    ...readChatCache(value),
  }))
  const people = createAccountFiles('people.json', folderOf, readPeopleCache)
  let keptIds: ReadonlySet<number> = new Set()
  const isOthers = (name = '') => /^[1-9]\d*$/.test(name) && !keptIds.has(Number(name))

  async function removeOthers() {
    const names = await readdir(root()).catch(() => [])
    for (const name of names.filter(isOthers)) {
      // Scanners hold files for a moment, and nobody would come back for the folder.
      const removed = rm(path.join(root(), name), { recursive: true, force: true, maxRetries: 10 })
      await removed.catch((error: unknown) => console.warn('[client] 清理账号缓存失败', error))
    }
  }

  return {
    /** The diagnostics keep their files there too. */
    accountCacheFolder: folderOf,
    getChatCache: chat.get,
    setChatCache: (accountId: number, patch: Partial<ChatCache>) =>
      chat.set(accountId, { ...chat.get(accountId), ...patch }),
    getPeopleCache: people.get,
    setPeopleCache: people.set,
    flushChatCache: chat.flush,
    flushPeopleCache: people.flush,

    /** Removes everything that is kept for other accounts than these. */
    pruneAccountCaches(accountIds: number[]) {
      keptIds = new Set(accountIds)
      chat.keepOnly(keptIds)
      people.keepOnly(keptIds)
      // A write that is under way could make its folder anew.
      void abandonWrites((file) => isOthers(path.relative(root(), file).split(path.sep)[0])).then(
        removeOthers,
      )
    },
  }
}
