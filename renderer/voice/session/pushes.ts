import type { VoiceParticipantState } from '@vostrala/api/records/voice'
import type { Push, PushType } from '@vostrala/ws-protocol'
import { watch } from 'vue'
import { repeatable } from '../../core/api/mutation'
import { getVoiceToken } from '../../core/api/voice'
import { useLatest } from '../../core/data'
import { cachedRef } from '../../core/resources'
import { socketReady } from '../../core/socket'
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

  const catchUps = useLatest()
  /** What pushes have changed since `catchUp` began: the states of these members, and the user's permission. */
  let pushed = new Set<number | 'permission'>()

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

  function permit(canPublish: boolean) {
    if (canPublish && !state.canPublish) inform(isHost() ? '你已成为房主，可以发言' : '房主已允许你发言')
    if (!canPublish && state.canPublish) warn(MUTED_BY_HOST_TEXT, 'permission')
    state.canPublish = canPublish
    if (!canPublish) closeMicrophone()
  }

  /** Loads what the pushes said while the socket was disconnected. Only the token tells it. */
  async function catchUp(): Promise<void> {
    const run = catchUps.begin()
    const media = session.media()
    if (!media || state.roomId === null || state.status === 'connecting') return
    pushed = new Set()
    const token = await repeatable(getVoiceToken)(state.roomId).catch(() => null)
    if (!token || run.aborted || media !== session.media()) return
    // The answer may be older than a push that has arrived meanwhile, so it doesn't change what that push has set.
    const isPushed = ({ user_id }: VoiceParticipantState) => pushed.has(user_id)
    const others = token.participants.filter((participant) => !isPushed(participant))
    state.participants = [...others, ...state.participants.filter(isPushed)]
    if (!pushed.has('permission')) permit(token.can_publish !== false)
  }
  watch(socketReady, (isReady) => isReady && void catchUp())

  return {
    applyPermission: inThisRoom((payload: Said<'push.voice.permission'>) => {
      pushed.add('permission')
      permit(Boolean(payload.can_publish))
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
      pushed.add(participant.user_id)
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
