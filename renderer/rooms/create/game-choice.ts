import type { RoomGame, RoomMatch } from '@vostrala/api/records/rooms'
import { computed, reactive, ref, watch, type Ref } from 'vue'
import { api } from '../../core/api'
import { onResourceChange, pickOption, readAccountPref, writeAccountPref } from '../../core/data'
import { useSession } from '../../core/session'
import { useClubRoomAccess } from '../gate'
import { useLatestList } from './latest-list'
import type { CreateRoomProps, RoomForm } from './room-form'

const LAST_GAME = 'create-room.game'
const userId = () => useSession().currentUser.value?.id

export const rememberGame = (game: string) => writeAccountPref(userId(), LAST_GAME, game)

/** The user's choice of a game, and in a club also of an event and its match. An event determines the game. */
export function useGameChoice(props: CreateRoomProps, form: RoomForm, formShown: Readonly<Ref<boolean>>) {
  const access = reactive(useClubRoomAccess(() => props.clubId))
  const games = useLatestList<RoomGame>('加载游戏列表失败')
  const matches = useLatestList<RoomMatch>('场次加载失败')
  /** The ids of the chosen event and match, as texts. Empty if there is none. */
  const eventId = ref('')
  const matchId = ref('')

  const offers = (game: string) => games.items.some(({ code }) => code === game)
  const events = computed(() => access.roomEvents.filter(({ game }) => offers(game)))
  // This searches all events of the club: `events` is empty while the games are loaded again, but the choice must stay.
  const event = computed(() => access.roomEvents.find(({ id }) => `${id}` === eventId.value))

  function pickGame(game: string) {
    form.game = game
    rememberGame(game)
  }

  function settleGame() {
    if (games.error) return void (form.game = '')
    if (event.value && offers(event.value.game)) return void (form.game = event.value.game)
    eventId.value = ''
    if (offers(form.game)) return
    const codes = games.items.map(({ code }) => code)
    form.game = pickOption(codes, props.initialGame, readAccountPref(userId(), LAST_GAME))
  }
  const listGames = async () => (await api.listRoomGames(props.clubId, form.mode)).items
  const loadGames = () => games.load(listGames, settleGame)

  function settleMatch() {
    const { items } = matches
    const match = items.find(({ mine }) => mine) ?? (items.length === 1 ? items[0] : undefined)
    matchId.value = `${match?.id ?? ''}`
  }
  const loadMatches = () => matches.load(() => api.listEventRoomMatches(Number(eventId.value)), settleMatch)

  watch(
    () => props.clubId,
    () => {
      form.game = props.initialGame ?? ''
      eventId.value = ''
    },
    { flush: 'sync' },
  )
  watch([() => props.clubId, () => form.mode, formShown], () => formShown.value && loadGames(), {
    immediate: true,
  })
  onResourceChange(['room-games'], () => formShown.value && games.refresh(listGames, settleGame))

  watch([events, () => games.loading, () => access.eventOnly], () => {
    if (games.loading || games.error || events.value.some(({ id }) => `${id}` === eventId.value)) return
    eventId.value = access.eventOnly ? `${events.value[0]?.id ?? ''}` : ''
  })
  watch(eventId, () => {
    matchId.value = ''
    if (!event.value) return matches.clear()
    pickGame(event.value.game)
    void loadMatches()
  })

  return reactive({
    access,
    games,
    events,
    event,
    eventId,
    matches,
    matchId,
    /** Whether the choice is sufficient to create a room. */
    complete: computed(
      () => offers(form.game) && !(access.eventOnly && (access.loading || !!access.error || !event.value)),
    ),
    pickGame,
    loadGames,
    loadMatches,
  })
}

export type GameChoice = ReturnType<typeof useGameChoice>
