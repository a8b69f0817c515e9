import { readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { ChatCache } from '../../bridge'
import { createAccountFiles } from './account-files'
import { readChatCache, readPeopleCache } from './read'

export type AccountCaches = ReturnType<typeof createAccountCaches>

const isAccountFolder = (name: string) => /^[1-9]\d*$/.test(name)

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

  function accountFolders(): string[] {
    try {
      return readdirSync(root()).filter(isAccountFolder)
    } catch {
      return []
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
      const kept = new Set(accountIds)
      chat.keepOnly(kept)
      people.keepOnly(kept)
      for (const name of accountFolders()) {
        if (kept.has(Number(name))) continue
        try {
          rmSync(path.join(root(), name), { recursive: true, force: true })
        } catch (error) {
          console.warn('[client] 清理账号缓存失败', error)
        }
      }
    },
  }
}
