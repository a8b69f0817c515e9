import type { ConversationParticipant, MentionMembersPage } from '@vostrala/api/records/chat'
import { computed, ref, shallowRef, watch, type Ref } from 'vue'
import { useLatest } from '../../core/data'

const DELAY_MS = 200
const PAGE_SIZE = 20

type Search = (conversationId: number, query: { q: string; after?: number }) => Promise<MentionMembersPage>

/** The members of a club's channel whose names match what is being typed after an "@". */
export function useMentionSearch(
  options: () => { conversationId: number; userId: number; enabled: boolean },
  query: Readonly<Ref<string | null>>,
  search: Search,
) {
  const members = shallowRef<ConversationParticipant[]>([])
  const canMentionAll = ref(false)
  const loading = ref(false)
  const failed = ref(false)
  const cursor = ref(0)
  const searches = useLatest()

  async function fetchPage() {
    const { conversationId } = options()
    const run = searches.begin()
    const after = cursor.value
    loading.value = true
    failed.value = false
    const asked = { q: query.value ?? '', ...(after > 0 && { after }) }
    const page = await search(conversationId, asked).catch(() => null)
    if (run.aborted) return
    loading.value = false
    failed.value = !page
    if (!page) return
    const all = [...members.value, ...page.items.slice(0, PAGE_SIZE)]
    members.value = [...new Map(all.map((member) => [member.user_id, member])).values()]
    canMentionAll.value = page.can_mention_all
    const next = page.next_cursor ?? 0
    cursor.value = next > after ? next : 0
  }

  watch(
    [() => options().conversationId, () => options().userId, () => options().enabled, query],
    ([conversationId, userId, enabled, q], _before, onCleanup) => {
      searches.end()
      members.value = []
      canMentionAll.value = loading.value = failed.value = false
      cursor.value = 0
      if (!conversationId || !userId || !enabled || q === null) return
      loading.value = true
      const timer = setTimeout(fetchPage, DELAY_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )

  /** Loads the next page, or repeats the page that has failed. */
  function loadMore() {
    if (!loading.value && (cursor.value > 0 || failed.value)) void fetchPage()
  }

  return { members, canMentionAll, loading, failed, hasMore: computed(() => cursor.value > 0), loadMore }
}
