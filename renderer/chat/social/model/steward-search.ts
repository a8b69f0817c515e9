/*
 * Searches the inboxes of the user's steward clubs by keyword, with one request per club and page,
 * and holds the answers in one map by club. A watcher starts each search after a pause in typing;
 * further pages and retries go through the same `fetchPages`. If at least one club has matching
 * conversations, conversations are shown and paged, otherwise members. Each search has an abort
 * signal, and answers that arrive after its abort are dropped.
 */
import type { Conversation } from '@vostrala/api/records/chat'
import { computed, ref, shallowRef, watch, type Ref } from 'vue'
import { api } from '../../../core/api'
import { accountEpoch, onResourceChange, useAccount, useLatest } from '../../../core/data'
import { failureText } from '../../../ui'
import { useChat } from '../../store'

const DELAY_MS = 250

/** The search results of one club, from the first page up to `page`. */
type StewardInboxPage = Awaited<ReturnType<typeof api.listClubServiceInbox>> & { page: number }

export interface StewardSearchMember {
  clubId: number
  clubName: string
  clubAvatarUrl?: string | null
  userId: number
  nickname: string
  passportId: string
}

/** Keeps one record for each id: the latest one, in the place of the first. */
const onePer = <T>(rows: T[], id: (row: T) => number) => [
  ...new Map(rows.map((row) => [id(row), row])).values(),
]

/** Searches the service conversations of all clubs that the user serves. If none matches, searches their members. */
export function useStewardSearch(keyword: Readonly<Ref<string>>) {
  const account = useAccount()
  const chat = useChat()
  const results = shallowRef(new Map<number, StewardInboxPage>())
  const loading = ref(false)
  const error = ref('')
  const refreshes = ref(0)
  const searches = useLatest()
  let search: AbortSignal

  const searching = computed(() => keyword.value !== '' && account.stewardClubs.length > 0)
  // Sorted so that a mere change of order doesn't alter the joined ids that the watcher below
  // compares, which would restart the search. `map` has made a new array, so the account's list
  // keeps its order.
  const clubIds = () => account.stewardClubs.map(({ id }) => id).sort((a, b) => a - b)
  const conversationMode = computed(() => [...results.value.values()].some(({ total }) => total > 0))
  // A club has a next page if its total exceeds what the held pages can contain. With a total of
  // 45 and 20 per page, page 2 gives 45 > 40, so page 3 follows; after that 45 > 60 fails and the
  // club is left out.
  const nextPages = computed(() =>
    [...results.value]
      .filter(
        ([, held]) => (conversationMode.value ? held.total : held.memberTotal) > held.page * held.pageSize,
      )
      .map(([clubId, { page }]) => ({ clubId, page: page + 1 })),
  )

  // Appends the rows, but takes totals and page number from the newest answer. Repeated rows stay
  // in and are dropped by `onePer` when read. The map is replaced as a whole, because a
  // `shallowRef` doesn't notice changes inside it.
  function merge(fresh: boolean, answers: (readonly [number, StewardInboxPage])[]) {
    const merged = new Map(fresh ? [] : results.value)
    for (const [clubId, answer] of answers) {
      const held = merged.get(clubId)
      merged.set(clubId, {
        ...answer,
        conversations: [...(held?.conversations ?? []), ...answer.conversations],
        members: [...(held?.members ?? []), ...answer.members],
      })
    }
    results.value = merged
  }

  async function fetchPages(fresh: boolean): Promise<void> {
    // `search` is reassigned when the next search begins, so this call keeps the signal that it
    // started with.
    const own = search
    const pages = fresh ? clubIds().map((clubId) => ({ clubId, page: 1 })) : nextPages.value
    const recordPresence = chat.beginServicePresenceSnapshot()
    loading.value = true
    error.value = ''
    try {
      const answers = await Promise.all(
        pages.map(
          async ({ clubId, page }) =>
            [clubId, { ...(await api.listClubServiceInbox(clubId, keyword.value, page)), page }] as const,
        ),
      )
      if (own.aborted) return
      // Pages hold conversations, or members if none matches. When this switches, the search starts again at page 1.
      const flipped = answers.some(([clubId, { total }]) => total > 0 !== !!results.value.get(clubId)?.total)
      // Without `!fresh`, a first load with matches would always count as a switch, since nothing
      // is held yet, and would restart without end.
      if (!fresh && flipped) return await fetchPages(true)
      recordPresence(answers.flatMap(([, { conversations }]) => conversations))
      merge(fresh, answers)
    } catch (failure) {
      if (!own.aborted) error.value = failureText(failure, '搜索失败，请重试')
    } finally {
      // After an abort, `loading` belongs to the search that took over.
      if (!own.aborted) loading.value = false
    }
  }

  watch(
    [keyword, () => clubIds().join(','), accountEpoch, refreshes],
    (_now, _before, onCleanup) => {
      search = searches.begin()
      results.value = new Map()
      error.value = ''
      // Already true during the delay, so that the view doesn't report an empty result too early,
      // and neither further pages nor a retry can start.
      loading.value = searching.value
      // Each change clears the timer of the one before. Keystrokes at 0, 100 and 200 ms lead to
      // one round of requests, at 450 ms.
      const timer = searching.value ? setTimeout(fetchPages, DELAY_MS, true) : undefined
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true, flush: 'sync' },
  )
  // The counter is one of the watcher's sources, so raising it starts the search again from page
  // 1.
  onResourceChange(['club-service'], () => searching.value && (refreshes.value += 1))

  // Duplicates are dropped within a club only. A user found in two clubs gives two entries, each
  // with its own `clubId`.
  const members = computed((): StewardSearchMember[] =>
    (conversationMode.value ? [] : account.stewardClubs).flatMap((club) =>
      onePer(results.value.get(club.id)?.members ?? [], ({ user_id }) => user_id).map((member) => ({
        clubId: club.id,
        clubName: club.name ?? '',
        clubAvatarUrl: club.avatar_url,
        userId: member.user_id,
        nickname: member.nickname,
        passportId: member.passport_id,
      })),
    ),
  )

  /** Changes a conversation in the results. Removes it if `patch` is null. */
  function updateStewardSearchConversation(id: number, patch: Partial<Conversation> | null) {
    // `flatMap` turns an empty array into no row at all. `total` isn't touched, so removing the
    // last row doesn't switch to members.
    const update = (row: Conversation) => (row.id !== id ? [row] : patch ? [{ ...row, ...patch }] : [])
    results.value = new Map(
      [...results.value].map(([clubId, held]) => [
        clubId,
        { ...held, conversations: held.conversations.flatMap(update) },
      ]),
    )
  }

  return {
    stewardSearching: searching,
    stewardSearchLoading: loading,
    stewardSearchError: error,
    stewardSearchHasMore: computed(() => nextPages.value.length > 0),
    stewardSearchMembers: members,
    stewardSearchConversations: computed(() =>
      onePer(
        [...results.value.values()].flatMap(({ conversations }) => conversations),
        ({ id }) => id,
      ),
    ),
    async loadMoreStewardSearch() {
      // Two calls at once would fetch the same page and append it twice.
      if (!loading.value && nextPages.value.length > 0) await fetchPages(false)
    },
    async retryStewardSearch() {
      // One failed request fails the whole round and nothing of it is merged, so `nextPages` still
      // names the pages to ask for. If nothing is held, the search starts at page 1.
      if (searching.value && !loading.value) await fetchPages(results.value.size === 0)
    },
    updateStewardSearchConversation,
  }
}
