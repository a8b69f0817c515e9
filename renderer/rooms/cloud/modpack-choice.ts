import type { ModpackDetail, ModpackSummary, ModpackVersion } from '@vostrala/api/records/cloud-hosts'
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'
import { serverKindOf, takesModpacks } from './game-versions'
import type { ServerChoice } from './server-choice'

const TYPING_PAUSE_MS = 350

export type ModpackChoice = ReturnType<typeof useModpackChoice>

/** The model of the modpack section: whether to install one, the filtered list, and the chosen pack and version. */
export function useModpackChoice(servers: ServerChoice) {
  const wanted = ref(false)
  const filters = reactive({ source: 'cn', loader: '', category: '', versions: [] as string[], search: '' })
  const packs = shallowRef<ModpackSummary[]>([])
  const total = ref(0)
  const loading = ref(false)
  const error = ref('')
  const chosen = shallowRef<ModpackSummary | null>(null)
  const detail = shallowRef<ModpackDetail | null>(null)
  const version = shallowRef<ModpackVersion | null>(null)
  const versionsLoading = ref(false)

  const versions = computed(() => detail.value?.versions ?? [])
  let loadedPages = 0
  const listedSearch = ref('')
  /** True while the list is loaded from the beginning, not continued with another page. */
  const relisting = ref(false)
  const latestList = useLatest()
  const latestDetail = useLatest()
  let typing: ReturnType<typeof setTimeout> | undefined

  function emptyList() {
    packs.value = []
    total.value = loadedPages = 0
  }

  async function loadPage(page: number) {
    const run = latestList.begin()
    clearTimeout(typing)
    listedSearch.value = filters.search
    relisting.value = page === 1
    error.value = ''
    loading.value = true
    try {
      const reply = await api.listCloudHostModpacks({
        source: filters.source,
        loader: filters.loader || undefined,
        category: filters.category || undefined,
        versions: filters.versions.length > 0 ? filters.versions : undefined,
        name: filters.search.trim() || undefined,
        page,
      })
      if (run.aborted) return
      packs.value = [...(page === 1 ? [] : packs.value), ...reply.records]
      total.value = reply.total_records
      // This is set only after success, so that a failed page is requested again instead of being skipped.
      loadedPages = page
    } catch (failure) {
      if (run.aborted) return
      // If the first page fails, the list is emptied, because its packs belong to the previous filters.
      if (page === 1) emptyList()
      error.value = failureText(failure, '整合包列表加载失败')
    } finally {
      if (!run.aborted) loading.value = relisting.value = false
    }
  }

  function clearChosen() {
    latestDetail.end()
    chosen.value = detail.value = version.value = null
    versionsLoading.value = false
  }

  function chooseVersion(id: ModpackVersion['version_id']) {
    version.value = versions.value.find(({ version_id }) => version_id === id) ?? null
    if (version.value) servers.alignTo(version.value)
  }

  const isChosen = ({ source, pack_id }: ModpackSummary) =>
    chosen.value?.source === source && chosen.value.pack_id === pack_id

  async function choose(pack: ModpackSummary) {
    // A second click on the same pack only loads it again if its versions failed to load.
    if (isChosen(pack) && (detail.value || versionsLoading.value)) return
    clearChosen()
    const run = latestDetail.begin()
    chosen.value = pack
    error.value = ''
    versionsLoading.value = true
    try {
      const reply = await api.getCloudHostModpack(pack.source, pack.pack_id, filters.loader || undefined)
      if (run.aborted) return
      detail.value = reply
      const first =
        versions.value.find(({ loader }) => serverKindOf(loader) === servers.type?.name) ?? versions.value[0]
      if (first) chooseVersion(first.version_id)
      else error.value = '这个整合包没有可安装的版本'
    } catch (failure) {
      if (!run.aborted) error.value = failureText(failure, '整合包版本加载失败')
    } finally {
      if (!run.aborted) versionsLoading.value = false
    }
  }

  watch(
    () => filters.source,
    () => (filters.category = ''),
    { flush: 'sync' },
  )
  watch(
    () => servers.group,
    (group) => {
      filters.versions = []
      if (!takesModpacks(group)) wanted.value = false
    },
    { flush: 'sync' },
  )
  // One watcher for all filters, so that several changes at the same time cause only one request.
  watch(
    [wanted, () => filters.source, () => filters.loader, () => filters.category, () => filters.versions],
    () => {
      clearChosen()
      if (wanted.value) return void loadPage(1)
      latestList.end()
      clearTimeout(typing)
      emptyList()
      loading.value = relisting.value = false
      error.value = ''
    },
  )
  watch(
    () => filters.search,
    () => {
      clearTimeout(typing)
      if (wanted.value) typing = setTimeout(() => void loadPage(1), TYPING_PAUSE_MS)
    },
  )
  onScopeDispose(() => clearTimeout(typing))

  return reactive({
    wanted,
    filters,
    packs,
    total,
    loading,
    /** True while the list, even an empty one, still belongs to the previous filters. */
    outdated: computed(() => relisting.value || filters.search !== listedSearch.value),
    error,
    chosen,
    detail,
    versions,
    version,
    versionsLoading,
    isChosen,
    choose,
    chooseVersion,
    async loadMore() {
      // If a new search has been typed, its second page must not follow the first page of the old search.
      if (!loading.value) await loadPage(filters.search === listedSearch.value ? loadedPages + 1 : 1)
    },
  })
}
