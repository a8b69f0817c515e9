import type { EventMatch } from '@vostrala/api/records/events'
import { computed, reactive, ref } from 'vue'
import { useRouter } from 'vue-router'
import { api, isClubStaffConfirmationRequired } from '../../../core/api'
import { accountSignal, useLatest } from '../../../core/data'
import { useResource } from '../../../core/resources'
import { setActiveRoom, useActiveRoom } from '../../../seat'
import { orderStages, roundLabel } from '../bracket/order'
import type { PageActions } from './actions'
import type { EventRecord } from './event'
import type { Members } from './members'
import type { Registration } from './registration'

/** The bracket, and the rooms in which its matches are played. */
export function useEventMatches(
  slug: string,
  { event }: EventRecord,
  { roomEligible }: Registration,
  { busy, actionError, run }: PageActions,
) {
  const router = useRouter()
  const { activeRoom } = useActiveRoom()
  const bracketQuery = reactive(useResource('event-bracket', [slug], { enabled: () => event.value !== null }))
  const bracket = computed(() => bracketQuery.data)
  const confirmingMatchRoom = ref(false)

  const opening = useLatest()

  /** Creates the room. Returns null if the user must first confirm that they act as the club's staff. */
  async function createMatchRoom(title: string, confirmed: boolean) {
    const { id, game } = event.value!
    const account = accountSignal()
    const matches = await api.listEventRoomMatches(id).catch(() => [])
    const match = matches.find(
      ({ mine, bound_room_id, status }) => mine && !bound_room_id && status !== 'finished',
    )
    try {
      const room = await api.createRoom({
        title,
        game,
        event_id: id,
        match_id: match?.id,
        max_players: 32,
        club_staff_confirmed: confirmed,
        mode: 'p2p',
      })
      // Sets the room even if the user has left this page: they can then enter the room from the title bar.
      if (!account.aborted) setActiveRoom(room)
      return room
    } catch (refusal) {
      if (confirmed || !isClubStaffConfirmationRequired(refusal)) throw refusal
      return null
    }
  }

  async function openMatchRoom(confirmed = false) {
    if (!event.value || busy.value || !roomEligible.value) return
    if (activeRoom.value) {
      actionError.value = `你仍在「${activeRoom.value.title}」，请先返回并退出房间`
      return
    }
    confirmingMatchRoom.value = false
    const title = `${event.value.title} 比赛房`
    const visit = opening.begin()
    let roomId: number | undefined
    const answered = await run(async () => {
      roomId = (await createMatchRoom(title, confirmed))?.id
    }, '开房失败')
    if (!answered || visit.aborted) return
    if (roomId) await router.push(`/room/${roomId}`)
    else confirmingMatchRoom.value = true
  }

  return {
    bracketQuery,
    bracket,
    stageMatches: computed(() => orderStages(bracket.value)),
    roundLabel: ({ bracket: part, round }: Pick<EventMatch, 'bracket' | 'round'>) => roundLabel(part, round),
    api: api.matchResultsApi,
    activeRoom,
    router,
    confirmingMatchRoom,
    openMatchRoom,
  } satisfies Members
}
