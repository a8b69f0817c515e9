/*
 * Connects the account caches to the pages' requests. In each channel `read` checks the arguments
 * and `run` passes them to the caches and returns their result. A bad account id is refused, but
 * bad cache data is reduced to its usable part.
 */
import { isId } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import type { AccountCaches } from './account-caches'
import { readChatCache, readPeopleCache } from './read'

const readAccountId = (value: unknown) => (isId(value) ? value : refuse('缺少账号'))

export function serveAccountCaches(registry: IpcRegistry, caches: AccountCaches) {
  registry.handle('chat-cache:get', {
    from: 'anyone',
    read: (accountId) => [readAccountId(accountId)],
    run: ([accountId]) => caches.getChatCache(accountId),
  })
  registry.handle('chat-cache:set', {
    from: 'anyone',
    read: (accountId, patch) => [readAccountId(accountId), readChatCache(patch)],
    run: ([accountId, patch]) => caches.setChatCache(accountId, patch),
  })
  registry.handle('people-cache:get', {
    from: 'anyone',
    read: (accountId) => [readAccountId(accountId)],
    run: ([accountId]) => caches.getPeopleCache(accountId),
  })
  registry.handle('people-cache:set', {
    from: 'anyone',
    // The list is empty if the page sends none, so unlike a chat patch this value has no missing
    // fields.
    read: (accountId, cache) => [readAccountId(accountId), readPeopleCache(cache)],
    run: ([accountId, cache]) => caches.setPeopleCache(accountId, cache),
  })
}
