import type { VoiceParticipantState } from '@vostrala/api/records/voice'
import type { Push, PushType } from '@vostrala/ws-protocol'
import { watch } from 'vue'
import { cachedRef } from '../../core/resources'
import { useActiveRoom } from '../../seat'
import { CLOSED_BY_HOST_TEXT, MUTED_BY_HOST_TEXT } from '../error-text'
import { isInOwnChannel } from '../teams/membership'
import { useRoomTeams } from '../teams/store'
import type { VoiceContext } from './context'
import type { VoiceSession } from './session'

type Said<Type extends PushType> = Omit<Push<Type>, 'type'>

/** Creates the handlers for the server's pushes about the room's voice. */
export function createPushHandlers(context: VoiceContext, session: VoiceSession) {
  const { state, wanted, muteOfAll, inform, warn } = context
  const teams = useRoomTeams()
  const { activeRoom } = useActiveRoom()
  const room = cachedRef('room-detail', () => [activeRoom.value?.id ?? 0])
  const isHost = () => room.value?.host_user_id === context.userId()

  /** Limits a handler to the active room. It also runs while voice is disconnected, when the host may mute the user. */
  const inThisRoom =
    <T extends { room_id?: unknown }>(apply: (payload: T) => void) =>
    (payload: T) => {
      if (Number(payload.room_id) === activeRoom.value?.id) session.whenJoined(() => apply(payload))
    }

  function closeMicrophone() {
    wanted.mic = false
    session.media()?.microphone.set(false).catch(context.notify)
  }

  // When the host mutes everybody, the media server closes the microphones that are open at that moment. It misses the
  // user's microphone if it is just being opened, or if the user is changing teams or reconnecting.
  watch(
    () => room.value?.voice_mute_all,
    (isMuted, wasMuted) => {
      // If the media server has already closed the microphone, the user may have opened it again. It stays open then.
      const { isDone } = muteOfAll
      muteOfAll.isDone = false
      if (isDone || !isMuted || wasMuted !== false || isHost()) return
      session.whenJoined(() => {
        if (!(state.micPending ?? wanted.mic)) return
        warn(CLOSED_BY_HOST_TEXT, 'microphone')
        closeMicrophone()
      })
    },
    { flush: 'sync' },
  )

  return {
    applyPermission: inThisRoom((payload: Said<'push.voice.permission'>) => {
      const canPublish = Boolean(payload.can_publish)
      if (canPublish && !state.canPublish) inform(isHost() ? '你已成为房主，可以发言' : '房主已允许你发言')
      if (!canPublish && state.canPublish) warn(MUTED_BY_HOST_TEXT, 'permission')
      state.canPublish = canPublish
      if (!canPublish) closeMicrophone()
    }),

    applyState: inThisRoom((payload: Said<'push.voice_state'>) => {
      const participant: VoiceParticipantState = {
        user_id: Number(payload.user_id),
        mic: Boolean(payload.mic),
        deaf: Boolean(payload.deaf),
        channel_id: Number(payload.channel_id ?? 0),
        channel_revision: Number(payload.channel_revision ?? 0),
      }
      if (isInOwnChannel(teams.snapshot, participant) === false) return
      const others = state.participants.filter(({ user_id }) => user_id !== participant.user_id)
      state.participants = payload.left === true ? others : [...others, participant]
    }),

    applyMicrophone: inThisRoom((payload: Said<'push.voice.microphone'>) => {
      if (Number(payload.user_id) !== context.userId() || !context.claim.apply(payload)) return
      if (state.micPending ?? state.micEnabled) warn('已在其他设备打开语音，本机麦克风已关闭', 'microphone')
      closeMicrophone()
    }),
  }
}
