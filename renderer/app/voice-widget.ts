/*
 * Derives one update from the active room, the teams, the members and the voice, and sends it over
 * the bridge. The computed values feed each other: `voiceIsHere` decides whether speakers count,
 * `teamVoicePeople` builds the list, and `update` joins it with the two flags. A change in content
 * and a request from the widget both lead to `send`.
 */
import { computed, watch } from 'vue'
import type { VoiceWidgetPerson } from '../../bridge'
import { useRoomSocial } from '../chat'
import { bridge } from '../core/bridge'
import { usePeople } from '../core/directories'
import { useSession } from '../core/session'
import { displayName } from '../people'
import { useActiveRoom } from '../seat'
import { useRoomTeams, useVoice } from '../voice'

/** Keeps the voice widget's window up to date with the user's team. Returns a function that ends this. */
export function syncVoiceWidget(): () => void {
  const { activeRoom } = useActiveRoom()
  const { currentUser } = useSession()
  const voice = useVoice()

  // The user can be in one room while the voice is in another. Then neither its speakers nor its
  // connection count here.
  const voiceIsHere = computed(() => activeRoom.value !== null && voice.roomId === activeRoom.value.id)

  // Takes its order from the room's members, so a teammate missing there is left out. The list is
  // empty while the user has no membership of their own.
  const teamVoicePeople = computed((): VoiceWidgetPerson[] => {
    const memberships = (activeRoom.value && useRoomTeams().snapshot?.memberships) ?? []
    const own = memberships.find(({ user_id }) => user_id === currentUser.value?.id)
    if (!own) return []
    const team = new Set(
      memberships.filter(({ team_id }) => team_id === own.team_id).map(({ user_id }) => user_id),
    )
    const speakers = new Set(voiceIsHere.value ? voice.speakers.map(({ userId }) => userId) : [])
    return useRoomSocial()
      .members.filter(({ user_id }) => team.has(user_id))
      .map(({ user_id: userId }) => ({
        userId,
        name: displayName(userId),
        avatarUrl: usePeople().get(userId)?.avatar_url ?? '',
        speaking: speakers.has(userId),
      }))
  })

  const update = computed(
    () =>
      [
        teamVoicePeople.value,
        voiceIsHere.value && voice.status === 'connected',
        activeRoom.value !== null,
      ] as const,
  )

  // Reads the value at each call, so a request gets the present state even if nothing has changed.
  const send = () => bridge().voiceWidget.update(...update.value)
  // Compared by content: the speakers are set ten times a second, and each update delays the hiding of the widget.
  const stopWatching = watch(() => JSON.stringify(update.value), send, { immediate: true })
  const unsubscribe = bridge().voiceWidget.onRequest(send)
  return () => {
    stopWatching()
    unsubscribe()
  }
}
