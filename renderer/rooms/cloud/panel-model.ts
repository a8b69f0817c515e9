import type { CloudHost } from '@vostrala/api/records/cloud-hosts'
import type { RoomDetail } from '@vostrala/api/records/rooms'
import { computed, onScopeDispose, ref, shallowRef, watch, type Ref } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { accountSignal } from '../../core/data'
import { inTime } from '../../core/request'
import { useResource } from '../../core/resources'
import { failureText, frameNotice, useCopied } from '../../ui'
import { takeCreatedCloudRoom } from '../widgets'
import { useGameStatus } from './game-status'
import { connectAddress, hostStatusText, machineStateText, otherRoomOf } from './host-texts'

export interface CloudPanelProps {
  room: Pick<RoomDetail, 'id' | 'cloud_host'>
  isHost: boolean
  selfId?: number | null
}

/** The value of `busyId` while the room's host is being unbound. */
const UNBINDING = -1

/** `onChanged` is called when the room may have another host than `props.room` says. */
export function useCloudPanelModel(props: CloudPanelProps, onChanged: () => void) {
  const failure = ref('')
  const busyId = ref(0)
  const creating = ref(false)
  /** True while a host is being created, even if the user has closed the dialog. */
  const renting = ref(false)
  const deleteTarget = shallowRef<CloudHost | null>(null)
  const moveTarget = shallowRef<CloudHost | null>(null)

  const own = useResource('cloud-hosts', () => [props.room.id], { enabled: () => props.isHost })
  const hosts = computed(() => own.data.value.items)
  const atLimit = computed(() => own.data.value.active_count >= own.data.value.limit)
  const status = useGameStatus(
    () => props.room,
    () => Boolean(props.selfId),
  )
  const { copied, copy } = useCopied()

  const bound = computed(() => props.room.cloud_host)
  const address = computed(() => (bound.value?.status === 'ready' ? connectAddress(bound.value) : ''))
  const canManage = computed(
    () => bound.value?.status === 'ready' && bound.value.owner_user_id === props.selfId,
  )
  const webUrl = computed(() => {
    const running = (status.machineState.value || 'running') === 'running'
    const entry = hosts.value.find(({ id }) => id === bound.value?.id)
    return canManage.value && running ? (entry?.web_url ?? '') : ''
  })

  // The list of hosts is loaded again: it says where each host is bound, and a host's web address once it is ready.
  watch([() => bound.value?.id, () => bound.value?.status], () => {
    // This change may be the result of a request whose answer got lost. The error about that request is then wrong.
    failure.value = ''
    if (props.isHost) void own.refetch()
  })
  watch(
    () => own.status.value === 'success' && !bound.value && hosts.value.length === 0 && !atLimit.value,
    (hasNothing) => {
      if (hasNothing && takeCreatedCloudRoom(props.room.id)) creating.value = true
    },
    { immediate: true },
  )
  watch([() => props.isHost, () => props.room.id], () => {
    creating.value = false
    deleteTarget.value = moveTarget.value = null
    failure.value = ''
  })

  let hasLeft = false
  onScopeDispose(() => (hasLeft = true))
  const account = accountSignal()
  /** Shows a failure. If the user has left the room's page, and with it this panel, the window's frame shows it. */
  function tell(reason: string) {
    if (!hasLeft) failure.value = reason
    else if (!account.aborted) frameNotice.show(`云主机：${reason}`)
  }

  async function occupy(id: number, operation: () => Promise<unknown>) {
    busyId.value = id
    failure.value = ''
    try {
      await operation()
    } finally {
      busyId.value = 0
    }
  }

  const textOf = (error: unknown) => failureText(error, '操作失败，请重试')

  async function run(id: number, operation: () => Promise<unknown>) {
    if (!busyId.value) await occupy(id, operation).catch((error: unknown) => tell(textOf(error)))
  }

  /** Runs the action that a question is about. The question shows an error itself. If it has closed, the panel does. */
  async function answer(question: Ref<CloudHost | null>, host: CloudHost, operation: () => Promise<unknown>) {
    try {
      await occupy(host.id, operation)
    } catch (error) {
      if (hasLeft || question.value !== host) tell(textOf(error))
      throw error
    }
  }

  async function bind(hostId: number | null) {
    try {
      await api.setRoomCloudHost(props.room.id, hostId)
      if (hostId === null) status.reset()
    } finally {
      // After a failure it is unknown which host the server has bound, so the room is loaded in this case too.
      onChanged()
    }
  }

  async function openPanel() {
    if (!bound.value || !canManage.value) return
    const { id, game_title } = bound.value
    await run(id, async () => {
      const { url } = await api.openCloudHost(id)
      await inTime(bridge().app.openCloudPanel({ hostId: id, url, title: `${game_title} · 云主机` }))
    })
  }

  async function openWeb() {
    if (!bound.value || !webUrl.value) return
    const { id, game_title } = bound.value
    await run(id, () =>
      inTime(bridge().app.openCloudHostWeb({ hostId: id, url: webUrl.value, title: `${game_title} · 后台` })),
    )
  }

  return {
    own,
    atLimit,
    error: computed(() => failure.value || own.errorText.value),
    busyId,
    creating,
    renting,
    deleteTarget,
    moveTarget,
    bound,
    online: status.online,
    boundStatusText: computed(() =>
      status.machineState.value
        ? machineStateText(status.machineState.value)
        : hostStatusText(bound.value?.status ?? ''),
    ),
    otherHosts: computed(() => hosts.value.filter(({ id }) => id !== bound.value?.id)),
    canManage,
    webAvailable: computed(() => webUrl.value !== ''),
    address,
    copied,
    openPanel,
    openWeb,
    copyAddress: () => copy(address.value).catch(() => (failure.value = '复制失败，请手动选中地址')),
    unbind: () => run(UNBINDING, () => bind(null)),
    async use(host: CloudHost) {
      if (otherRoomOf(host, props.room.id)) moveTarget.value = host
      else await run(host.id, () => bind(host.id))
    },
    move: (host: CloudHost) => answer(moveTarget, host, () => bind(host.id)),
    refresh: (host: CloudHost) => run(host.id, () => api.retryCloudHost(host.id)),
    remove: (host: CloudHost) =>
      answer(deleteTarget, host, async () => {
        await api.deleteCloudHost(host.id)
        if (host.id === bound.value?.id) onChanged()
      }),
    tell,
    onCreated() {
      // If the room had no host, the server has bound the new one to it.
      if (!bound.value) onChanged()
    },
  }
}
