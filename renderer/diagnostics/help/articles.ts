import { computed, onScopeDispose, reactive, ref, watch } from 'vue'
import { fetchResource, useResource } from '../../core/resources'
import { useWorkspace } from '../../core/workspace'
import type { Operations } from './operations'

const SEARCH_DELAY_MS = 250

/** The search in the help articles, and the article that is open. */
export function useArticles({ useOpening }: Operations) {
  const workspace = useWorkspace()

  const searched = ref(workspace.supportKeyword)
  let delay: ReturnType<typeof setTimeout> | undefined
  watch(
    () => workspace.supportKeyword,
    (keyword) => {
      clearTimeout(delay)
      delay = setTimeout(() => (searched.value = keyword), SEARCH_DELAY_MS)
    },
  )
  onScopeDispose(() => clearTimeout(delay))

  const search = useResource('help-search', () => [searched.value])
  const article = useResource('help-detail', () => [workspace.supportArticle], {
    enabled: () => workspace.supportArticle !== '',
  })

  return reactive({
    search: reactive(search),
    /** Whether the answer for the present keyword is still to come. */
    searching: computed(() => search.loading.value || searched.value !== workspace.supportKeyword),
    article: reactive(article),
    ...useOpening(
      (slug: string) => fetchResource('help-detail', [slug]),
      (slug) => (workspace.supportArticle = slug),
    ),
  })
}

export type Articles = ReturnType<typeof useArticles>
