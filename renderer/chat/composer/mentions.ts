import { computed, ref, watch, type Ref } from 'vue'
import { api } from '../../core/api'
import { displayName } from '../../people'
import type { PanelSubject } from '../panel/subject'
import { useMentionSearch } from './mention-search'

/** User 0 stands for everyone. */
export interface MentionCandidate {
  user_id: number
}

const PAGE_SIZE = 20

/** Lists who can be mentioned. A room's members are in `props.members`, a club's are requested from the server. */
export function useMentionCandidates(
  { props, me, conversation, canWrite }: PanelSubject,
  query: Ref<string | null>,
  composing: Ref<boolean>,
) {
  const search = useMentionSearch(
    () => ({
      conversationId: props.conversationId,
      userId: me.value,
      enabled:
        props.active &&
        conversation.value?.kind === 'club' &&
        !composing.value &&
        canWrite.value &&
        !props.members,
    }),
    query,
    api.listMentionMembers,
  )

  const shownCount = ref(PAGE_SIZE)
  watch(query, () => (shownCount.value = PAGE_SIZE))

  const matching = computed((): MentionCandidate[] => {
    if (query.value === null) return []
    const wanted = query.value.toLowerCase()
    const members =
      props.members?.filter(({ user_id }) => displayName(user_id).toLowerCase().includes(wanted)) ??
      search.members.value
    return members.filter(({ user_id }) => user_id !== me.value)
  })

  return {
    mentionCandidates: computed(() => {
      const withEveryone = query.value === '' && (props.canMentionAll || search.canMentionAll.value)
      const members = props.members ? matching.value.slice(0, shownCount.value) : matching.value
      return withEveryone ? [{ user_id: 0 }, ...members] : members
    }),
    mentionsHaveMore: computed(() =>
      props.members ? matching.value.length > shownCount.value : search.hasMore.value,
    ),
    mentionLoading: search.loading,
    mentionFailed: search.failed,
    loadMoreMentions() {
      if (props.members) shownCount.value += PAGE_SIZE
      else search.loadMore()
    },
  }
}
