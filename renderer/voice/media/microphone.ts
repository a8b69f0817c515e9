import { RoomEvent, type LocalAudioTrack } from 'livekit-client'
import { onScopeDispose } from 'vue'
import { bridge } from '../../core/bridge'
import { errorMessage, MICROPHONE_DENIED, NO_MICROPHONE_TEXT, NOT_PUBLISHED_TEXT } from '../error-text'
import { inputDevice, isPushToTalk, micConstraints } from '../preferences/settings'
import { microphoneOf, rawTrackOf, type Link } from './link'
import { createProcessing, processorOf } from './processing'

const WAIT_TRACE_MS = 1000

export type Microphone = ReturnType<typeof createMicrophone>

/**
 * The user's microphone in one media room. The chain decides what is done: every operation's work runs after that of
 * the one before. The number decides what is reported: only the newest operation settles the state or fails.
 */
export function createMicrophone(link: Link) {
  const { room, on, state, wanted, claim, access, isCurrent, trace } = link
  const { localParticipant } = room
  let latest = 0
  let chain = Promise.resolve()
  /** The media room stops it only while it is published: not before, and not in the midst of a reconnection. */
  let captured: LocalAudioTrack | undefined

  const maySpeak = () => state.canPublish && !state.deafened
  const isDead = () => rawTrackOf(microphoneOf(room)?.track)?.readyState === 'ended'
  const close = () => void set(false).catch(link.notify)

  /** A restart that failed leaves an unmuted track without a device; only a muted one is captured anew. */
  function closeIfDead() {
    if (!isDead()) return
    refreshMicState()
    close()
  }

  const processing = createProcessing(link, { close, closeIfDead })

  function refreshMicState() {
    const publication = microphoneOf(room)
    const track = publication?.track
    state.micEnabled = Boolean(track && !publication.isMuted && !track.isMuted && !isDead())
    trace('mic.track.state', { hasPublication: Boolean(publication), hasTrack: Boolean(track) })
  }

  /** Step by step, so that a capture that nobody wants any more is stopped before anyone hears it. */
  async function publishNewTrack(isStale: () => boolean) {
    // As plain text, the media client insists on this device while it is there. A merely ideal one loses to the default.
    const audio = { ...micConstraints(), deviceId: inputDevice.value }
    const [track] = (await localParticipant.createTracks({ audio })) as LocalAudioTrack[]
    if (!track) throw new Error(NOT_PUBLISHED_TEXT)
    captured?.stop()
    captured = track
    let isPublished = false
    try {
      if (isStale()) return
      if (isPushToTalk()) {
        const raw = rawTrackOf(track)!
        raw.enabled = false
        await track.setProcessor(await processing.createVoiceProcessor())
        if (isStale()) return
        raw.enabled = true
      }
      await localParticipant.publishTrack(track)
      isPublished = true
    } finally {
      if (!isPublished || !isCurrent()) track.stop()
    }
  }

  async function open(claimId: string, isOvertaken: () => boolean) {
    const isAllowed = () => claim.owns(claimId) && maySpeak()
    const isStale = () => isOvertaken() || !isAllowed()
    if (!isCurrent() || !isAllowed()) return

    const track = microphoneOf(room)?.audioTrack
    if (!track) await publishNewTrack(isStale)
    else {
      if (isPushToTalk()) {
        await processing.applyVoiceProcessing()
        if (isPushToTalk() && !processorOf(track)) throw new Error('按键说话没能开启，麦克风保持关闭')
        if (isStale()) return
      }
      await localParticipant.setMicrophoneEnabled(true)
    }
    if (isCurrent() && !isAllowed()) await localParticipant.setMicrophoneEnabled(false)
  }

  async function mute() {
    if (isCurrent()) await localParticipant.setMicrophoneEnabled(false)
  }

  function enqueue(work: () => Promise<void>) {
    const done = chain.then(work)
    chain = done.catch(() => {})
    return done
  }

  async function set(target: boolean): Promise<void> {
    trace('mic.request', { target })
    if (!isCurrent() || (target && !maySpeak())) return
    const operation = ++latest
    const isOvertaken = () => !isCurrent() || operation !== latest
    const startedAt = performance.now()
    const traceStep = (event: string, fields?: object) =>
      trace(event, { operation, target, elapsedMs: Math.round(performance.now() - startedAt), ...fields })

    state.micPending = target
    traceStep('mic.sdk.start', { hasPublication: Boolean(microphoneOf(room)) })
    const waiting = setInterval(() => traceStep('mic.sdk.wait'), WAIT_TRACE_MS)
    try {
      if (target && !access.isGranted) {
        const isGranted = await bridge().app.askMicrophone()
        if (isOvertaken()) return
        access.isGranted = isGranted
        if (!isGranted) throw new Error(MICROPHONE_DENIED)
        if (!maySpeak()) return
      }
      // Before publishing: the user's other device closes its microphone when it hears of this claim.
      const claimId = target ? claim.claim() : ''
      if (target) link.sendVoiceState()
      await enqueue(target ? () => open(claimId, isOvertaken) : mute)
      traceStep('mic.sdk.done')
      if (isOvertaken()) return
      refreshMicState()
      wanted.mic = state.micEnabled
      if (claim.owns(claimId) && !state.micEnabled) throw new Error(NOT_PUBLISHED_TEXT)
    } catch (error) {
      if (isOvertaken()) return
      refreshMicState()
      wanted.mic = target && state.micEnabled
      traceStep('mic.sdk.error', { error: errorMessage(error) })
      throw error
    } finally {
      clearInterval(waiting)
      if (!isOvertaken()) state.micPending = null
      traceStep('mic.ui.settled')
    }
  }

  on(RoomEvent.TrackMuted, () => {
    const wasOn = state.micEnabled
    refreshMicState()
    // The media client mutes a microphone that was unplugged when it finds no other.
    if (!wasOn || state.micPending !== null || !isDead()) return
    wanted.mic = false
    link.notify(NO_MICROPHONE_TEXT)
  })
  on(RoomEvent.TrackUnmuted, refreshMicState)
  on(RoomEvent.LocalTrackPublished, refreshMicState)
  on(RoomEvent.LocalTrackUnpublished, refreshMicState)
  onScopeDispose(() => captured?.stop())

  return {
    set,
    closeIfDead,
    /** After a reconnection, during which settings may have changed and publishing anew may have failed. */
    resume() {
      refreshMicState()
      if (microphoneOf(room)) return void processing.applyVoiceProcessing()
      if (state.micPending !== null) return
      captured?.stop()
      if (wanted.mic) set(true).catch(link.notify)
    },
  }
}
