import type { RoomDetail } from '@vostrala/api/records/rooms'
import { isAbort } from '@vostrala/obs'
import { ref, shallowRef, watch } from 'vue'
import { useRouter } from 'vue-router'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import {
  isRoomConnected,
  markOverlayHost,
  obstacleOf,
  publicOverlayState,
  requestRoomLease,
  setActiveRoom,
  useOverlay,
} from '../../seat'
import { rememberRoomPassword } from '../gate'
import { clearCreatedCloudRoom, markCreatedCloudRoom } from '../widgets'
import { rememberGame } from './game-choice'

type RoomRequest = Parameters<typeof api.createRoom>[0]

/** `create` → `prepare` → `enter` → the room's page. If the room already exists, the next try starts at `prepare`. */
export function useRoomOpening(close: () => void) {
  const router = useRouter()
  const { enterReady } = useOverlay()
  const created = shallowRef<RoomDetail | null>(null)
  const stage = ref<'create' | 'prepare' | 'enter'>('create')
  const submitting = ref(false)

  const latest = useLatest()
  const opening = latest.begin()

  function goToRoom(id: number) {
    if (opening.aborted) return
    latest.end()
    close()
    void router.push(`/room/${id}`)
  }

  async function create(request: RoomRequest): Promise<RoomDetail> {
    const room = await api.createRoom(request)
    created.value = room
    rememberGame(room.game)
    rememberRoomPassword(room.id, request.password)
    setActiveRoom(room)
    // The network is started before the room's page opens, and must already know that this user is the host.
    markOverlayHost(room.id, true)
    if (request.mode === 'cloud') markCreatedCloudRoom(room.id)
    else clearCreatedCloudRoom()
    return room
  }

  /** Creates and enters the room. `failed` is awaited too, so that the form stays locked until the error is handled. */
  async function open(request: RoomRequest, failed: (failure: unknown) => Promise<void>): Promise<void> {
    submitting.value = true
    try {
      stage.value = 'create'
      const { id } = created.value ?? (await create(request))
      stage.value = 'prepare'
      const lease = await requestRoomLease(id)
      stage.value = 'enter'
      await enterReady(id, lease)
      goToRoom(id)
    } catch (failure) {
      // Only the user can remove this obstacle. The room's page is opened, because it has the button for that.
      if (created.value && obstacleOf(publicOverlayState.value)) waitInRoom()
      // If the client restores the network by itself, it aborts this wait. The watcher below then opens the room.
      else if (!isAbort(failure)) await failed(failure)
    } finally {
      submitting.value = false
    }
  }

  // After an error, the main process keeps trying to connect. If it succeeds, the room's page opens.
  watch(
    () => !submitting.value && created.value && isRoomConnected(publicOverlayState.value, created.value.id),
    (connected) => connected && goToRoom(created.value!.id),
  )

  /** Opens the room's page before the network is ready. That can take two minutes, and the page shows the progress. */
  function waitInRoom() {
    if (created.value) goToRoom(created.value.id)
  }

  return { created, stage, submitting, open, waitInRoom }
}
