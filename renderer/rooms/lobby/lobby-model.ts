/*
 * Joins everything that the lobby page works with into one model. The filters form the key of the
 * `rooms` resource, so changing one of them loads another list. The keyword is not part of that
 * key: it searches the loaded page, and falls back to a lookup by room code. The page number is
 * kept within the page count that follows from the list's total, and creating a room and quick
 * matching are added from their own composables.
 */
import { storeToRefs } from 'pinia'
import { computed, ref, watch } from 'vue'
import { useRouter } from 'vue-router'
import { catalogGames, gameName } from '../../core/catalog'
import { featureFlags, refetchResources } from '../../core/data'
import { useResource } from '../../core/resources'
import { useSession } from '../../core/session'
import { useWorkspace } from '../../core/workspace'
import { displayName, points } from '../../people'
import { useActiveRoom } from '../../seat'
import { useRoomRealname } from '../room-realname'
import { useCodeLookup } from './code-lookup'
import { useQuickMatch } from './quick-match'

/**
 * Turns a total into a number of pages, so it must match the size of a reply: 101 rooms make three
 * pages.
 */
const PAGE_SIZE = 50
/** For watchers that reset the tags and the page. If they ran later, the cache would first load an unwanted list. */
const atOnce = { flush: 'sync' } as const

/** The filters are stored in the workspace, so that they are kept until the next visit. */
function useFilters() {
  const {
    lobbyGame: game,
    lobbyKeyword: keyword,
    lobbySort: sort,
    lobbyTags: filterTags,
    lobbyPage: page,
    lobbyHideLocked: hideLocked,
    lobbyHidePassword: hidePassword,
  } = storeToRefs(useWorkspace())

  // Unlike the other filters, the page isn't kept between visits. It is reset before the list's
  // key is first read.
  page.value = 1
  // A stored sort by rating can outlive its flag, so this also runs at the start.
  watch(
    () => featureFlags.reputation,
    (on) => !on && sort.value === 'rating' && (sort.value = 'points'),
    { immediate: true },
  )
  watch(game, () => (filterTags.value = []), atOnce)
  // The keyword is missing here because searching doesn't load another list.
  watch([game, sort, filterTags, hideLocked, hidePassword], () => (page.value = 1), atOnce)

  function toggleFilterTag(tag: string) {
    const tags = filterTags.value
    // Makes a new array each time. The watcher above compares references and would miss a change
    // within the old one, leaving the page where it was.
    filterTags.value = tags.includes(tag) ? tags.filter((other) => other !== tag) : [...tags, tag]
  }

  return { game, keyword, sort, filterTags, page, hideLocked, hidePassword, toggleFilterTag }
}

function useRoomCreation() {
  const router = useRouter()
  const { currentUser } = useSession()
  const { activeRoom } = useActiveRoom()
  const creating = ref(false)
  // Signing out or switching accounts closes the creation dialog of the previous user.
  watch(
    () => currentUser.value?.id,
    () => (creating.value = false),
  )

  function openCreateRoom() {
    // The name check comes last because it opens its question when the name is missing. A user who
    // is signed out or already in a room must not be asked.
    if (!currentUser.value || activeRoom.value || !useRoomRealname().requireRoomRealname()) return
    if (currentUser.value.phone) creating.value = true
    else void router.push('/profile')
  }

  return { router, activeRoom, creating, openCreateRoom }
}

export function useLobbyModel() {
  const filters = useFilters()
  const { game, keyword, sort, filterTags, page, hideLocked, hidePassword } = filters

  // The tags are sorted, so choosing b and then a gives the same key as a and then b, and both
  // share a cached list.
  const rooms = useResource(
    'rooms', // The game must be first, because pushes find the affected lists by it.
    () => [
      game.value,
      sort.value,
      filterTags.value.toSorted().join(','),
      page.value,
      hideLocked.value,
      hidePassword.value,
    ],
  )
  const stats = useResource('room-stats', [])
  const tags = useResource('game-tags', () => [game.value], { enabled: () => game.value !== 'all' })

  // Vue passes a computed's previous value to its getter. The first run has none and starts at 1.
  const pageCount = computed<number>((last = 1) => {
    // If a later page fails, its total is unknown. A total of 0 would send the user to the first page for no reason.
    if (page.value > 1 && (rooms.loading.value || rooms.errorText.value)) return last
    // An empty list still has one page, which keeps the range in `goPage` valid.
    return Math.max(1, Math.ceil(rooms.data.value.total / PAGE_SIZE))
  })
  const goPage = (next: number) => void (page.value = Math.min(Math.max(1, next), pageCount.value))
  // If the list shrinks while the user is on its last page, this moves them to the new last one.
  watch(pageCount, () => goPage(page.value))

  const { codeMatches, lookingUp, lookUpError, lookUp } = useCodeLookup(keyword)
  // Titles and host names match in part, a code only as a whole.
  const filtered = computed(() => {
    const items = rooms.data.value.items
    const word = keyword.value.trim().toLowerCase()
    if (!word) return items
    const found = items.filter(
      ({ title, host_user_id, code }) =>
        title.toLowerCase().includes(word) ||
        displayName(host_user_id).toLowerCase().includes(word) ||
        code.toLowerCase() === word,
    )
    // Rooms found by code appear only if the loaded page has no match, so a lookup never pushes
    // out local results.
    return found.length > 0 ? found : codeMatches.value
  })
  // While there is something to show, a failed load or lookup is not reported, and a pending
  // lookup doesn't count as loading.
  const nothingFound = computed(() => filtered.value.length === 0)

  const refreshingRooms = ref(false)
  async function refreshRooms(): Promise<void> {
    if (refreshingRooms.value) return
    refreshingRooms.value = true
    // `lookUp` is called directly, without the typing pause, so the retry button also repeats a
    // failed lookup.
    await Promise.all([refetchResources(['rooms', 'room-stats']), lookUp()])
    refreshingRooms.value = false
  }

  return {
    ...filters,
    ...useRoomCreation(),
    ...useQuickMatch(game, filterTags),
    games: catalogGames,
    stats: stats.data,
    /** Null until the tags are known. */
    tagOptions: computed(() => (tags.loading.value || tags.errorText.value ? null : tags.data.value.items)),
    loading: computed(() => rooms.loading.value || (nothingFound.value && lookingUp.value)),
    error: computed(() => (nothingFound.value ? rooms.errorText.value || lookUpError.value : '')),
    filtered,
    pageCount,
    goPage,
    refreshingRooms,
    refreshRooms,
    features: featureFlags,
    gameName,
    points,
  }
}
