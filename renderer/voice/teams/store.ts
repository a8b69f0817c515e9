import type { Sent } from '@vostrala/api/records/page'
import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import type { Push } from '@vostrala/ws-protocol'
import { defineStore } from 'pinia'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { createRoomTeam, listRoomTeams, setRoomMemberTeam } from '../../core/api/voice'
import { storeContainer, useAccount } from '../../core/data'
import { socketReady } from '../../core/socket'
import { useActiveRoom } from '../../seat'
import { failureText } from '../../ui'
import { membershipOf } from './membership'
import { TeamSnapshotSync } from './snapshot-sync'
import { createTeamSoundRule } from './sound-rule'
import { queueTeamSounds, stopTeamSounds } from './sounds'

/** One of the two pushes that a change of the room's members causes. */
export type TeamsPush = Push<'push.room.members' | 'push.room.teams'>

/** Replaces missing lists by empty ones: the server sends null for a list without entries. */
const complete = ({
  revision,
  teams,
  memberships,
  change,
}: Partial<Sent<RoomTeamsSnapshot>>): RoomTeamsSnapshot => ({
  revision: revision ?? 0,
  teams: teams ?? [],
  memberships: memberships ?? [],
  ...(change && { change }),
})

const useStore = defineStore('roomTeams', () => {
  const { activeRoom } = useActiveRoom()
  const snapshot = shallowRef<RoomTeamsSnapshot | null>(null)
  const teams = computed(() => snapshot.value?.teams ?? [])
  const pending = ref(false)
  const error = ref('')

  const activeRoomId = () => activeRoom.value?.id ?? null
  const soundsFor = createTeamSoundRule()
  /** The id of the user whom the last call of `change` moves. */
  let member = 0

  const sync = new TeamSnapshotSync({
    context: activeRoomId,
    fetch: async (roomId) => complete(await listRoomTeams(roomId)),
    create: async (roomId, userId) => {
      const known = teams.value.map(({ id }) => id)
      return complete(await createRoomTeam(roomId, userId, known))
    },
    select: async (roomId, userId, team) => complete(await setRoomMemberTeam(roomId, userId, team)),
    snapshot(next) {
      // The member has been moved after all, perhaps by the same request whose answer was lost. The error is outdated.
      if (next?.change?.member_id === member) error.value = ''
      queueTeamSounds(soundsFor(next, useAccount().currentUser?.id))
      if (!next) stopTeamSounds()
      snapshot.value = next
    },
    pending: (isPending) => (pending.value = isPending),
    error: (failure) => (error.value = failureText(failure, '调整队伍失败，请重试')),
  })

  /** Returns 0 for a user without a team. */
  const teamId = (userId: number): number => membershipOf(snapshot.value, userId)?.team_id ?? 0

  /** Moves a user to a team. 0 means no team. Without `toTeamId`, a new team is created. */
  function change(userId: number, toTeamId?: number | null): Promise<void> {
    error.value = ''
    member = userId
    return sync.change(userId, toTeamId)
  }

  function apply(push: TeamsPush): void {
    const roomId = Number(push.room_id)
    const pushId = typeof push.teams_push_id === 'string' ? push.teams_push_id : undefined
    if (push.type === 'push.room.members') sync.membersChanged(roomId, pushId)
    else sync.acceptPush(roomId, complete(push as Partial<RoomTeamsSnapshot>), pushId)
  }

  /** Never throws: after a failure, the next timer, push or reconnection requests the teams again. */
  const refresh = (): Promise<void> => sync.refresh().catch(() => {})

  watch(
    activeRoomId,
    () => {
      sync.reset()
      error.value = ''
      void refresh()
    },
    { immediate: true, flush: 'sync' },
  )
  watch(socketReady, (isReady) => isReady && refresh())
  sync.start(() => socketReady.value)
  onScopeDispose(() => {
    sync.dispose()
    stopTeamSounds()
  })

  return { snapshot, teams, pending, error, teamId, change, apply, refresh }
})

/** The teams of the room that the user is in. */
export const useRoomTeams = () => useStore(storeContainer)
