import type { VoiceParticipantState } from '@vostrala/api/records/voice'
import { shallowReactive, watch } from 'vue'
import { bridge } from '../../core/bridge'
import { useAccount } from '../../core/data'
import { socketReady, socketSend } from '../../core/socket'
import { useTransientNotice } from '../../ui'
import { NO_PERMISSION_TEXT, voiceErrorText } from '../error-text'
import { useParticipantVolumes } from '../preferences/participant-volumes'
import type { VoiceLevel } from '../processor/messages'
import { MicClaim } from './mic-claim'

export type VoiceStatus = 'idle' | 'connecting' | 'connected' | 'reconnecting' | 'error'

/** What a notice of the voice may speak of. */
type VoiceMatter = 'connection' | 'microphone' | 'permission' | 'processing'

export interface VoiceSpeaker {
  identity: string
  userId: number | null
  name: string
  /** The user, on this device or another. */
  local: boolean
}

export type VoiceContext = ReturnType<typeof createVoiceContext>

/** What the session, its pushes and its media room share, and how they tell the user and the server. */
export function createVoiceContext() {
  const state = shallowReactive({
    switchingTeams: false,
    /** There is no microphone: the account's phone is offered in its place. */
    phoneVoiceOpen: false,
    /** The room whose session is opening or open. */
    roomId: null as number | null,
    /** The host lets the user speak. */
    canPublish: true,
    participants: [] as VoiceParticipantState[],
    status: 'idle' as VoiceStatus,
    error: '',
    /** Published, unmuted and live. */
    micEnabled: false,
    /** Where the microphone operation in progress leads. */
    micPending: null as boolean | null,
    deafened: false,
    speakers: [] as VoiceSpeaker[],
    gateLevel: null as VoiceLevel | null,
  })
  /** The team whose channel the session is in, and the revision of the user's membership in it. */
  const channel = { id: 0, revision: 0 }
  /** Outlives the media room when the user changes teams. */
  const wanted = { mic: false, deaf: false }
  const claim = new MicClaim()
  const notice = useTransientNotice()
  const userId = () => useAccount().currentUser?.id

  const inform = (text: string) => notice.show(text, { tone: 'info' })
  const warn = (text: string, about: VoiceMatter) => notice.show(text, { tone: 'warning', about })
  // Bad news ends with what it speaks of.
  const endWith = (event: () => boolean, about: VoiceMatter) =>
    watch(event, (hasCome) => hasCome && notice.withdraw(about), { flush: 'sync' })
  endWith(() => state.status === 'connected', 'connection')
  endWith(() => state.micEnabled, 'microphone')
  endWith(() => !state.canPublish, 'microphone')
  endWith(() => state.canPublish, 'permission')

  function notify(error: unknown, about: VoiceMatter = 'microphone'): void {
    const text = voiceErrorText(error)
    const action = {
      label: '打开系统设置',
      run: () => void bridge().app.openMicrophoneSettings().catch(notify),
    }
    notice.show(text, { about, ...(text === NO_PERMISSION_TEXT && { action }) })
  }

  function trace(event: string, fields: Record<string, unknown> = {}): void {
    const { status, micEnabled, micPending, canPublish, deafened } = state
    const when = { at: new Date().toISOString(), monotonicMs: performance.now() }
    bridge().app.voiceTrace({
      event,
      ...when,
      status,
      micEnabled,
      micPending,
      canPublish,
      deafened,
      ...fields,
    })
  }

  /** Nothing is queued while the socket is down: its return sends the state as it is then. */
  function sendVoiceState({ left = false } = {}): void {
    if (!socketReady.value || state.roomId === null) return
    const place = { room_id: state.roomId, channel_id: channel.id, channel_revision: channel.revision }
    const own = { mic: state.micEnabled, deaf: state.deafened, mic_claim: claim.claimId }
    // Closed again meanwhile, it takes nothing from the user's other device.
    const takeover = claim.takeoverPending && (state.micPending ?? state.micEnabled)
    socketSend(
      'rt.room.voice.state',
      left ? { ...place, left } : { ...place, ...own, ...(takeover && { takeover }) },
    )
  }

  return {
    state,
    channel,
    wanted,
    claim,
    notice,
    memberVolumes: useParticipantVolumes(userId),
    /** The system has let the client use the microphone; it isn't asked again. */
    access: { isGranted: false },
    /** The media server has closed the microphone for everybody's mute, of which the room's state still has to tell. */
    muteOfAll: { isDone: false },
    userId,
    inform,
    warn,
    notify,
    trace,
    sendVoiceState,
  }
}
