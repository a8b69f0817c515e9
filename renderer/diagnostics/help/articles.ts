import type { HelpArticle, HelpSearchResult } from '@vostrala/api/records/support'
import { onScopeDispose, reactive, ref, watch } from 'vue'
import { api } from '../../core/api'
import { fetchResource, useResource } from '../../core/data'
import { useWorkspace } from '../../core/workspace'
import type { Operations } from './operations'

const SEARCH_DELAY_MS = 250

/** Searching the help articles, and the one that is being read. */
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

  const search = useResource(
    'help-search',
    () => [searched.value],
    ({ params: [q] }) => api.getPublicHelpIndex({ q }),
    (): HelpSearchResult | null => null,
  )
  const article = useResource(
    'help-detail',
    () => [workspace.supportArticle],
    ({ params: [slug] }) => api.getPublicHelpArticle(slug),
    (): HelpArticle | null => null,
    () => workspace.supportArticle !== '',
  )

  return reactive({
    search: reactive(search),
    article: reactive(article),
    ...useOpening(
      (slug: string) => fetchResource('help-detail', () => api.getPublicHelpArticle(slug), false, [slug]),
      (slug) => (workspace.supportArticle = slug),
    ),
  })
}

export type Articles = ReturnType<typeof useArticles>
