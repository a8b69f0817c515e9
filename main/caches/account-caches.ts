import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import type { ChatCache } from '../../bridge'
import { abandonWrites } from '../system/write-json'
import { createAccountFiles } from './account-files'
import { readChatCache, readPeopleCache } from './read'

export type AccountCaches = ReturnType<typeof createAccountCaches>

/** Keeps the chats and people of each account on the disk, so that the page can show them right after a restart. */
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
      // Virus scanners lock files for a moment, so `rm` tries again. The next `removeOthers` may come much later.
      const removed = rm(path.join(root(), name), { recursive: true, force: true, maxRetries: 10 })
      await removed.catch((error: unknown) => console.warn('[client] 清理账号缓存失败', error))
    }
  }

  return {
    /** Returns the folder of an account's caches. The diagnostics keep their files in it too. */
    accountCacheFolder: folderOf,
    getChatCache: chat.get,
    setChatCache: (accountId: number, patch: Partial<ChatCache>) =>
      chat.set(accountId, { ...chat.get(accountId), ...patch }),
    getPeopleCache: people.get,
    setPeopleCache: people.set,
    flushChatCache: chat.flush,
    flushPeopleCache: people.flush,

    /** Removes the folders of all accounts but these. */
    pruneAccountCaches(accountIds: number[]) {
      keptIds = new Set(accountIds)
      chat.keepOnly(keptIds)
      people.keepOnly(keptIds)
      // A running write could create a removed folder again, so such writes are abandoned first.
      void abandonWrites((file) => isOthers(path.relative(root(), file).split(path.sep)[0])).then(
        removeOthers,
      )
    },
  }
}
