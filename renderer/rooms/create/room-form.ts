import { computed, reactive, ref, watch } from 'vue'
import { featureFlags } from '../../core/data'
import { useSession } from '../../core/session'
import { emptyPointsForm, loadPointsRange, parsePointsRange, savePointsRange } from '../../seat'

export interface CreateRoomProps {
  /** The club in which the room is created. Without a club, it is a room of the open lobby. */
  clubId?: number | null
  initialGame?: string
}

export interface RoomForm {
  title: string
  game: string
  /** A text if the user has typed something other than a number. */
  max_players: number | string
  password: string
  tags: string[]
  force_relay: boolean
  mode: 'p2p' | 'cloud'
}

/** The room's settings as the user fills them in. */
export function useRoomForm(props: CreateRoomProps) {
  const { currentUser } = useSession()
  const userId = () => currentUser.value?.id
  const form = reactive<RoomForm>({
    title: '',
    game: props.initialGame ?? '',
    max_players: 32,
    password: '',
    tags: [],
    force_relay: false,
    mode: 'p2p',
  })
  const tab = ref<'basic' | 'advanced'>('basic')
  const pointsForm = ref(emptyPointsForm())

  watch(
    [userId, () => form.game],
    () => {
      form.tags = []
      pointsForm.value = loadPointsRange(userId(), form.game)
      tab.value = 'basic'
    },
    { immediate: true },
  )
  watch(pointsForm, (edited) => savePointsRange(userId(), form.game, edited))
  // Without this flag, the choice of the mode is hidden. `cloud` must not stay selected then.
  watch(
    () => featureFlags.cloud_hosts,
    (on) => !on && (form.mode = 'p2p'),
  )

  const points = computed(() => parsePointsRange(pointsForm.value))
  const sizeError = computed(() => {
    const size = Number(form.max_players)
    return Number.isInteger(size) && size >= 2 && size <= 128 ? '' : '人数上限为 2 到 128'
  })
  const valid = computed(() => !!form.title.trim() && !points.value.error && !sizeError.value)

  return { form, tab, pointsForm, points, sizeError, valid }
}
