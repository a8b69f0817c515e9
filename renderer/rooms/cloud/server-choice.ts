import type { CloudHostGroup, ModpackVersion } from '@vostrala/api/records/cloud-hosts'
import { computed, reactive, ref, shallowRef } from 'vue'
import { api } from '../../core/api'
import { failureText } from '../../ui'
import { sameGameVersion, serverKindOf } from './game-versions'

export type ServerChoice = ReturnType<typeof useServerChoice>

/** The catalogue, and the choice of a game, a server type, a server and a version. Each choice preselects the next. */
export function useServerChoice(roomId: () => number) {
  const groups = shallowRef<CloudHostGroup[]>([])
  const loading = ref(true)
  const error = ref('')
  const search = ref('')
  const groupKey = ref('')
  const typeName = ref('')
  const serverName = ref('')
  /** 0 if no version is selected. */
  const versionId = ref(0)

  const group = computed(() => groups.value.find(({ key }) => key === groupKey.value))
  const type = computed(() => group.value?.types.find(({ name }) => name === typeName.value))
  const shownGroups = computed(() => {
    const wanted = search.value.trim().toLowerCase()
    return groups.value.filter(({ title }) => title.toLowerCase().includes(wanted))
  })

  function takeServer(name = '') {
    serverName.value = name
    versionId.value = type.value?.servers.find((server) => server.name === name)?.versions[0]?.id ?? 0
  }

  function takeType(name = '') {
    typeName.value = name
    takeServer(type.value?.servers[0]?.name)
  }

  function selectGroup(key: string) {
    if (key === groupKey.value) return
    groupKey.value = key
    takeType(group.value?.types[0]?.name)
  }

  function selectType(name: string) {
    if (name !== typeName.value) takeType(name)
  }

  function selectServer(name: string) {
    if (name !== serverName.value) takeServer(name)
  }

  /** Selects the server type that runs the pack, and the pack's game version if one of its servers has it. */
  function alignTo({ loader, game_version }: ModpackVersion) {
    const fitting = group.value?.types.find(({ name }) => name === serverKindOf(loader))
    if (!fitting) return
    selectType(fitting.name)
    for (const server of fitting.servers) {
      const found = server.versions.find(({ version }) => sameGameVersion(version, game_version))
      if (!found) continue
      serverName.value = server.name
      versionId.value = found.id
      return
    }
  }

  async function load() {
    loading.value = true
    error.value = ''
    try {
      groups.value = (await api.getCloudHostCatalog(roomId())).groups
      selectGroup(groups.value[0]?.key ?? '')
    } catch (failure) {
      error.value = failureText(failure, '加载失败')
    } finally {
      loading.value = false
    }
  }

  void load()
  return reactive({
    groups,
    shownGroups,
    loading,
    error,
    search,
    group,
    type,
    serverName,
    versionId,
    load,
    selectGroup,
    selectType,
    selectServer,
    alignTo,
  })
}
