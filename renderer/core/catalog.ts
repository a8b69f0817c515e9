import type { CatalogGame, StickerPack } from '@vostrala/api/records/catalog'
import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'
import type { CatalogCache } from '../../bridge'
import { bridge } from './bridge'
import { storeContainer } from './data'

/** The page's copy of the main process's catalog. It belongs to the machine, so it is kept when the account changes. */
const useStore = defineStore('catalog', () => {
  const games = shallowRef<CatalogGame[]>([])
  const packs = shallowRef<StickerPack[]>([])
  const gamesByCode = computed(() => new Map(games.value.map((game) => [game.code, game])))
  return { games, packs, gamesByCode }
})
const useCatalog = () => useStore(storeContainer)

/** Follows the machine's catalog of games and stickers. Returns a function that ends this. */
export function loadCatalog(): () => void {
  const store = useCatalog()
  let firstAnswerWanted = true

  function apply({ games, stickerPacks }: CatalogCache) {
    // If a pushed catalog arrives before the answer to the first request, that answer is outdated.
    firstAnswerWanted = false
    store.games = games
    store.packs = stickerPacks
  }

  const unsubscribe = bridge().catalog.onChanged(apply)
  bridge()
    .catalog.get()
    .then((catalog) => firstAnswerWanted && apply(catalog))
    // After a failure, the functions below return their fallbacks until a catalog is pushed.
    .catch(() => {})

  return () => {
    firstAnswerWanted = false
    unsubscribe()
  }
}

export const catalogGames = computed(() => useCatalog().games)
export const catalogStickerPacks = computed(() => useCatalog().packs)

const findGame = (code: string) => useCatalog().gamesByCode.get(code)

export const gameName = (code: string): string => findGame(code)?.name || code
export const gameCover = (code: string): string => findGame(code)?.cover_url ?? ''
export const gameLogo = (code: string): string => findGame(code)?.logo_url ?? ''

export function stickerUrl(packCode: string, stickerId: number): string {
  const pack = useCatalog().packs.find(({ code }) => code === packCode)
  return pack?.stickers.find(({ id }) => id === stickerId)?.url ?? ''
}
