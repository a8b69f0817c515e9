import { defineStore } from 'pinia'
import { computed, nextTick, toRefs, watch } from 'vue'
import { onAccountReset, storeContainer } from '../../core/data'
import { socketReady } from '../../core/socket'
import { useActiveRoom } from '../../seat'
import { isNoMicrophoneError, MUTED_BY_HOST_TEXT, NOT_CONNECTED_TEXT } from '../error-text'
import { isPushToTalk, micWasOn } from '../preferences/settings'
import { isInOwnChannel, membershipOf } from '../teams/membership'
import { useRoomTeams } from '../teams/store'
import { useVoiceKey } from '../voice-key'
import { createVoiceContext, type VoiceContext } from './context'
import { createPushHandlers } from './pushes'
import { createSession, type VoiceSession } from './session'

/** Makes the session follow the active room, the user's team and the account. */
function followSurroundings({ state, notice, sendVoiceState }: VoiceContext, session: VoiceSession) {
  const { activeRoom } = useActiveRoom()
  const teams = useRoomTeams()

  function joinActiveRoom() {
    if (!activeRoom.value) return
    void teams.refresh()
    void session.join(activeRoom.value.id)
  }
  void nextTick(joinActiveRoom)
  watch(
    () => activeRoom.value?.id,
    () => {
      notice.dismiss()
      void session.leave()
      // This can't be a second watcher, which would miss a room that is cleared and set again in one step.
      void nextTick(joinActiveRoom)
    },
    { flush: 'sync' },
  )

  watch(
    () => teams.snapshot,
    (snapshot) => {
      if (snapshot) state.participants = state.participants.filter((entry) => isInOwnChannel(snapshot, entry))
      session.followTeam()
    },
    { flush: 'sync' },
  )

  watch([() => state.micEnabled, () => state.deafened, socketReady], () => {
    if (state.status === 'connected') sendVoiceState()
  })
  watch(isPushToTalk, (isOn) => isOn || session.forgetTalkIntent(), { flush: 'sync' })

  onAccountReset(() => {
    notice.dismiss()
    void session.leave()
    session.forgetTalkIntent()
  })
}

const useStore = defineStore('voice', () => {
  const context = createVoiceContext()
  const { state, wanted, notice, memberVolumes } = context
  const session = createSession(context)
  const teams = useRoomTeams()
  followSurroundings(context, session)

  const channelName = computed(() => {
    const teamId = membershipOf(teams.snapshot, context.userId())?.team_id
    return teams.teams.find(({ id }) => id === teamId)?.name ?? '公共语音'
  })

  /** Opens or closes the microphone. Throws the reason if it stays off, unless a newer call has replaced this one. */
  async function setMic(target: boolean): Promise<void> {
    const room = session.media()
    if (room) await room.microphone.set(target)
    else context.trace('mic.request', { target })
  }

  /** Deafening also closes the microphone. It stays closed when the user hears again. */
  async function setDeaf(on: boolean): Promise<void> {
    if (!session.media()) return
    state.deafened = wanted.deaf = on
    if (on) await setMic(false)
  }

  /** Called when the user opens or closes the microphone. The session's own changes don't use this function. */
  async function toggleMic(target: boolean): Promise<void> {
    // These warnings are for the tray. The voice bar disables its button in these cases, and shows the same texts.
    if (target && state.status !== 'connected') return context.warn(NOT_CONNECTED_TEXT, 'connection')
    if (target && !state.canPublish) return context.warn(MUTED_BY_HOST_TEXT, 'permission')
    const room = session.media()
    if (target && state.deafened) void setDeaf(false)
    try {
      await setMic(target)
    } catch (error) {
      if (!target || !isNoMicrophoneError(error)) throw error
      notice.dismiss()
      state.phoneVoiceOpen = true
    }
    if (room && room === session.media() && (!target || context.claim.claimId))
      micWasOn.value = state.micEnabled
  }

  return {
    ...toRefs(state),
    channelName,
    trace: context.trace,
    notice: notice.current,
    notices: notice.notices,
    dismissNotice: notice.dismiss,
    pauseNotice: notice.pause,
    resumeNotice: notice.resume,
    runNoticeAction: notice.runAction,
    notify: context.notify,
    join: session.join,
    leave: session.leave,
    setMic,
    toggleMic,
    setDeaf,
    participantVolume: memberVolumes.participantVolume,
    setParticipantVolume: memberVolumes.setParticipantVolume,
    pushToTalkAvailability: useVoiceKey().availability,
    isSpeaking: (userId: number): boolean => state.speakers.some((speaker) => speaker.userId === userId),
    ...createPushHandlers(context, session),
  }
})

/** The page's one voice session. */
export const useVoice = () => useStore(storeContainer)
export type VoiceStore = ReturnType<typeof useVoice>
