import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import type { ServerFrame } from '@vostrala/ws-protocol'
import { defineStore } from 'pinia'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { createRoomTeam, listRoomTeams, setRoomMemberTeam } from '../../core/api/voice'
import { onAccountReset, storeContainer, useAccount } from '../../core/data'
import { socketReady } from '../../core/socket'
import { useActiveRoom } from '../../seat'
import { membershipOf } from './membership'
import { TeamSnapshotSync } from './snapshot-sync'
import { createTeamSoundRule } from './sound-rule'
import { queueTeamSounds, stopTeamSounds } from './sounds'

/** The server sends null for a list without entries. */
const complete = ({
  revision,
  teams,
  memberships,
  change,
}: Partial<RoomTeamsSnapshot>): RoomTeamsSnapshot => ({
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

  const sync = new TeamSnapshotSync({
    context: activeRoomId,
    fetch: async (roomId) => complete(await listRoomTeams(roomId)),
    create: async (roomId, userId) => complete(await createRoomTeam(roomId, userId)),
    select: async (roomId, userId, team) => complete(await setRoomMemberTeam(roomId, userId, team)),
    snapshot(next) {
      queueTeamSounds(soundsFor(next, useAccount().currentUser?.id))
      if (!next) stopTeamSounds()
      snapshot.value = next
    },
    pending: (isPending) => (pending.value = isPending),
    error: (failure) => (error.value = failure instanceof Error ? failure.message : '调整队伍失败，请重试'),
  })

  /** 0 for a user without a team. */
  const teamId = (userId: number): number => membershipOf(snapshot.value, userId)?.team_id ?? 0

  /** Moves the user into the team, 0 being none; without one, into a new team. */
  function change(userId: number, toTeamId?: number | null): Promise<void> {
    error.value = ''
    return sync.change(userId, toTeamId)
  }

  function apply(frame: ServerFrame): void {
    const roomId = Number(frame.room_id)
    const pushId = typeof frame.teams_push_id === 'string' ? frame.teams_push_id : undefined
    if (frame.type === 'push.room.members') sync.membersChanged(roomId, pushId)
    else if (frame.type === 'push.room.teams')
      sync.acceptPush(roomId, complete(frame as Partial<RoomTeamsSnapshot>), pushId)
  }

  /** Never fails: the next tick, push or reconnection asks again. */
  const refresh = (): Promise<void> => sync.refresh().catch(() => {})

  function reset() {
    sync.reset()
    error.value = ''
  }

  watch(
    activeRoomId,
    () => {
      reset()
      void refresh()
    },
    { immediate: true, flush: 'sync' },
  )
  watch(socketReady, (isReady) => isReady && refresh())
  sync.start(() => socketReady.value)
  onAccountReset(reset)
  onScopeDispose(() => {
    sync.dispose()
    stopTeamSounds()
  })

  return { snapshot, teams, pending, error, teamId, change, apply, refresh }
})

/** The teams of the room that the user is in. */
export const useRoomTeams = () => useStore(storeContainer)
