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

/** The session follows the active room, the user's team and the account by itself. */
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
      // Not a second watcher: that one would miss a room that is cleared and set again in one step.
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

  /** Fails with the reason why the microphone stays off; one that a newer call has overtaken ends silently. */
  async function setMic(target: boolean): Promise<void> {
    const room = session.media()
    if (room) await room.microphone.set(target)
    else context.trace('mic.request', { target })
  }

  /** Deafening closes the microphone too; hearing again leaves it closed. */
  async function setDeaf(on: boolean): Promise<void> {
    if (!session.media()) return
    state.deafened = wanted.deaf = on
    if (on) await setMic(false)
  }

  /** The user's own switch, as opposed to what the session does to the microphone. */
  async function toggleMic(target: boolean): Promise<void> {
    // The voice bar's button says so itself; the tray's can't.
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
