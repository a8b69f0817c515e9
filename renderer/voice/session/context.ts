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

/** The subjects of notices about voice. */
type VoiceMatter = 'connection' | 'microphone' | 'permission' | 'processing'

export interface VoiceSpeaker {
  identity: string
  userId: number | null
  name: string
  /** Whether the speaker is the user, on this device or another. */
  local: boolean
}

export type VoiceContext = ReturnType<typeof createVoiceContext>

/** Creates what the session, its push handlers and its media room share, such as state and notices. */
export function createVoiceContext() {
  const state = shallowReactive({
    switchingTeams: false,
    /** True if there is no microphone. The user is then offered to talk with their phone instead. */
    phoneVoiceOpen: false,
    /** The room whose voice the user has joined or is joining. */
    roomId: null as number | null,
    /** Whether the host lets the user speak. */
    canPublish: true,
    participants: [] as VoiceParticipantState[],
    status: 'idle' as VoiceStatus,
    error: '',
    /** Whether the microphone is published, not muted, and has a working device. */
    micEnabled: false,
    /** Whether the microphone is being opened (true) or closed (false). Null if neither. */
    micPending: null as boolean | null,
    deafened: false,
    speakers: [] as VoiceSpeaker[],
    gateLevel: null as VoiceLevel | null,
  })
  /** The team whose channel the session is in, and the revision of the user's membership in it. */
  const channel = { id: 0, revision: 0 }
  /** What the user has chosen. It is kept when the user changes teams and gets a new media room. */
  const wanted = { mic: false, deaf: false }
  const claim = new MicClaim()
  const notice = useTransientNotice()
  const userId = () => useAccount().currentUser?.id

  const inform = (text: string) => notice.show(text, { tone: 'info' })
  const warn = (text: string, about: VoiceMatter) => notice.show(text, { tone: 'warning', about })
  // A warning disappears when its cause has ended.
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

  /** Does nothing while the socket is disconnected. When it has reconnected, the state of that moment is sent. */
  function sendVoiceState({ left = false } = {}): void {
    if (!socketReady.value || state.roomId === null) return
    const place = { room_id: state.roomId, channel_id: channel.id, channel_revision: channel.revision }
    const own = { mic: state.micEnabled, deaf: state.deafened, mic_claim: claim.claimId }
    // If the microphone was closed again meanwhile, it must not take over from the user's other device.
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
    /** `isGranted`: the operating system has allowed the client to use the microphone, so it isn't asked again. */
    access: { isGranted: false },
    /** `isDone`: the media server has carried out the host's mute of everybody. The room's state reports it later. */
    muteOfAll: { isDone: false },
    userId,
    inform,
    warn,
    notify,
    trace,
    sendVoiceState,
  }
}
