/*
 * Builds a table of functions for the game and sticker catalogues, game tags and help articles,
 * with both `/public` and `/admin` paths. `createContentApi` hands `send` to `endpoints`, and the
 * helpers it gets back turn a path template into a typed function. A call fills the template,
 * builds an `ApiCall` and passes it to `send`, whose result is returned unchecked. The reply types
 * are therefore promises to the compiler, not tests of the data, and no state is kept between
 * calls.
 */
import { endpoints, type ApiAdapter } from './endpoints'
import type { Items, Sent } from './records/page'
import type { GameTag } from './records/rooms'
import type { HelpArticle, HelpSearchResult, SupportCategory } from './records/support'

/**
 * An open body or query: the compiler checks none of its keys, so a misspelt field is sent as it
 * stands.
 */
type Json = Record<string, unknown>
/**
 * The version a caller already holds. Without it, the request has no query.
 */
type Versioned = { version?: string }

/** The reply with a catalogue. Contains `items` only if they have changed since the caller's `version`. */
export interface CatalogReply {
  /**
   * All three fields are optional and `unknown`, so a caller has to check each one before use.
   */
  changed?: unknown
  version?: unknown
  items?: unknown
}

/** Used by the page and by the main process. Each passes its own function that sends the calls. */
export function createContentApi(send: ApiAdapter) {
  const { get, post, put, patch, del } = endpoints(send)
  // Path parameters are taken by position, not by name: `deletePackSticker(3, 0)` gives
  // `/admin/sticker-packs/3/stickers/0`. The deletions carry `no-reply` because an empty reply
  // would otherwise count as an error. To pass only a signal where a query is optional, give
  // `undefined` first.
  return {
    getGameCatalog: get<[query?: Versioned], CatalogReply>('/public/games'),
    listCatalogGames: get<[], unknown>('/admin/games'),
    createCatalogGame: post<[body: Json], unknown>('/admin/games'),
    updateCatalogGame: patch<[id: number, body: Json], unknown>('/admin/games/{id}'),
    deleteCatalogGame: del<[id: number]>('/admin/games/{id}', 'no-reply'),
    getStickerCatalog: get<[query?: Versioned], CatalogReply>('/public/stickers'),
    listStickerPacks: get<[], unknown>('/admin/sticker-packs'),
    createStickerPack: post<[body: Json], unknown>('/admin/sticker-packs'),
    updateStickerPack: patch<[id: number, body: Json], unknown>('/admin/sticker-packs/{id}'),
    deleteStickerPack: del<[id: number]>('/admin/sticker-packs/{id}', 'no-reply'),
    listPackStickers: get<[id: number], unknown>('/admin/sticker-packs/{id}/stickers'),
    savePackSticker: post<[id: number, body: Json], unknown>('/admin/sticker-packs/{id}/stickers'),
    deletePackSticker: del<[id: number, idx: number]>('/admin/sticker-packs/{id}/stickers/{idx}', 'no-reply'),
    getGameTags: get<[query?: { game?: string }], Items<GameTag> & { max_per_room?: number }>('/game-tags'),
    listGameTags: get<[query?: Json], unknown>('/admin/game-tags'),
    setGameTags: put<[game: string, body: Json], unknown>('/admin/game-tags/{game}'),
    getPublicHelpIndex: get<[query?: { q?: string }], Sent<HelpSearchResult>>('/public/support/articles'),
    getPublicHelpArticle: get<[slug: string], HelpArticle>('/public/support/articles/{slug}'),
    rateHelpArticle: post<[slug: string, body: Json], unknown>('/public/support/articles/{slug}/rate'),
    listHelpArticles: get<[query?: Json], unknown>('/admin/support/articles'),
    createHelpArticle: post<[body: Json], unknown>('/admin/support/articles'),
    getHelpArticle: get<[id: number], unknown>('/admin/support/articles/{id}'),
    updateHelpArticle: patch<[id: number, body: Json], unknown>('/admin/support/articles/{id}'),
    deleteHelpArticle: del<[id: number]>('/admin/support/articles/{id}', 'no-reply'),
    listHelpTags: get<[query?: Json], unknown>('/admin/support/help-tags'),
    createHelpTag: post<[body: Json], unknown>('/admin/support/help-tags'),
    updateHelpTag: patch<[id: number, body: Json], unknown>('/admin/support/help-tags/{id}'),
    deleteHelpTag: del<[id: number]>('/admin/support/help-tags/{id}', 'no-reply'),
    getPublicHelpCategories: get<[], unknown>('/public/support/categories'),
    getHelpCategories: get<[], Items<Sent<SupportCategory>>>('/support/categories'),
    getManagedHelpCategories: get<[], unknown>('/support/manage/categories'),
    getHelpCategorySettings: get<[], unknown>('/admin/support/categories'),
    setHelpCategories: put<[body: Json], unknown>('/admin/support/categories'),
    getHelpSettings: get<[], unknown>('/admin/support/settings'),
    setHelpSettings: put<[body: Json], unknown>('/admin/support/settings'),
  }
}
