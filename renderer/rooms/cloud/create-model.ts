import type { CloudHost, CloudHostCreateRequest } from '@vostrala/api/records/cloud-hosts'
import { computed, ref } from 'vue'
import { api } from '../../core/api'
import { isOutcomeUnknown } from '../../core/api/outcome'
import { fetchResource } from '../../core/resources'
import { failureText } from '../../ui'
import { useModpackChoice } from './modpack-choice'
import { useServerChoice } from './server-choice'

export function useCreateModel(roomId: () => number, onCreated: (host: CloudHost) => void) {
  const servers = useServerChoice(roomId)
  const modpack = useModpackChoice(servers)
  const creating = ref(false)
  const error = ref('')
  /** The ids of the hosts before a request whose answer got lost. A newer host was created by that request. */
  let before: number[] | undefined

  const canCreate = computed(
    () => !creating.value && servers.versionId > 0 && (!modpack.wanted || modpack.version !== null),
  )

  function chosenModpack(): CloudHostCreateRequest['modpack'] {
    const { wanted, chosen, version } = modpack
    if (!wanted || !chosen || !version) return undefined
    return {
      pack_source: chosen.source,
      pack_id: chosen.pack_id,
      pack_version_id: version.version_id,
      pack_name: chosen.chinese_name,
      loader: version.loader,
      game_version: version.game_version,
    }
  }

  async function create() {
    if (!canCreate.value) return
    creating.value = true
    error.value = ''
    try {
      const request = { egg_type_id: servers.versionId, room_id: roomId(), modpack: chosenModpack() }
      const { items } = await fetchResource('cloud-hosts', [request.room_id], { force: before !== undefined })
      const made = before && items.find(({ id }) => !before!.includes(id))
      before ??= items.map(({ id }) => id)
      onCreated(made ?? (await api.createCloudHost(request, before)))
    } catch (failure) {
      if (!isOutcomeUnknown(failure)) before = undefined
      error.value = failureText(failure, '创建失败，请稍后再试')
    } finally {
      creating.value = false
    }
  }

  return { servers, modpack, creating, error, canCreate, create }
}
