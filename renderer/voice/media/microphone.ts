import { RoomEvent, type LocalAudioTrack } from 'livekit-client'
import { onScopeDispose, watch } from 'vue'
import { bridge } from '../../core/bridge'
import {
  CLOSED_BY_HOST_TEXT,
  errorMessage,
  MICROPHONE_DENIED,
  MUTED_BY_HOST_TEXT,
  NO_MICROPHONE_TEXT,
  NOT_PUBLISHED_TEXT,
} from '../error-text'
import { inputDevice, isPushToTalk, micConstraints } from '../preferences/settings'
import { microphoneOf, rawTrackOf, type Link } from './link'
import { createProcessing, processorOf } from './processing'

const WAIT_TRACE_MS = 1000

export type Microphone = ReturnType<typeof createMicrophone>

/**
 * The user's microphone in one media room. `chain` runs the work of all operations one after another. `latest` is the
 * number of the newest operation: only this one updates the state and reports an error.
 */
export function createMicrophone(link: Link) {
  const { room, on, state, wanted, claim, access, isCurrent, trace } = link
  const { localParticipant } = room
  let latest = 0
  let chain = Promise.resolve()
  /** The last captured track. It is stopped here, because the media room only stops a track that is published. */
  let captured: LocalAudioTrack | undefined

  const maySpeak = () => state.canPublish && !state.deafened
  const isDead = () => rawTrackOf(microphoneOf(room)?.track)?.readyState === 'ended'
  const close = () => void set(false).catch(link.notify)

  /** Closes the microphone if a failed restart has ended its track. The next unmute then captures a new track. */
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

  /**
   * Publishes a track. Returns false if the host mutes the user meanwhile. The media client would then wait ten seconds
   * for an answer that never comes, or miss that the server has already removed the track.
   */
  async function publish(track: LocalAudioTrack): Promise<boolean> {
    const publishing = localParticipant.publishTrack(track)
    let stopWatching = () => {}
    const muted = new Promise<false>((resolve) => {
      stopWatching = watch(
        () => state.canPublish,
        () => resolve(false),
        { flush: 'sync' },
      )
    })
    const isPublished = await Promise.race([publishing.then(() => true), muted]).finally(stopWatching)
    if (!isPublished) publishing.then(() => localParticipant.unpublishTrack(track)).catch(() => {})
    return isPublished
  }

  /** Captures and publishes in separate steps, so that an unwanted capture is stopped before anyone hears it. */
  async function publishNewTrack(isStale: () => boolean) {
    // With a plain `deviceId`, the media client insists on this device. With `ideal`, it might get the default.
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
      isPublished = await publish(track)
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
    if (!isAllowed()) await mute()
  }

  async function mute() {
    if (!isCurrent()) return
    const track = microphoneOf(room)?.track
    // The server removes a muted user's track. If the client kept it, nobody would hear the user after the next unmute.
    if (track && !state.canPublish) localParticipant.unpublishTrack(track).catch(() => {})
    else await localParticipant.setMicrophoneEnabled(false)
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
      // The claim is sent before publishing, because it makes the user's other device close its microphone.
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
      // The host has muted the user. The media server may report this earlier than the platform does.
      if (target && localParticipant.permissions?.canPublish === false)
        return link.warn(MUTED_BY_HOST_TEXT, 'permission')
      throw error
    } finally {
      clearInterval(waiting)
      if (!isOvertaken()) state.micPending = null
      traceStep('mic.ui.settled')
    }
  }

  // Another participant's event may come while the user's microphone is being replaced, which would then look closed.
  on(RoomEvent.TrackMuted, (_publication, participant) => {
    if (participant !== localParticipant) return
    const wasOn = state.micEnabled
    refreshMicState()
    if (!wasOn || state.micEnabled || state.micPending !== null) return
    wanted.mic = false
    // The media client mutes the microphone if it was unplugged and there is no other, or if the host has closed it.
    if (isDead()) return link.notify(NO_MICROPHONE_TEXT)
    link.muteOfAll.isDone = true
    link.warn(CLOSED_BY_HOST_TEXT, 'microphone')
  })
  on(RoomEvent.TrackUnmuted, (_publication, participant) => {
    if (participant === localParticipant) refreshMicState()
  })
  on(RoomEvent.LocalTrackPublished, refreshMicState)
  on(RoomEvent.LocalTrackUnpublished, refreshMicState)
  onScopeDispose(() => captured?.stop())

  return {
    set,
    closeIfDead,
    /** Called after a reconnection. Settings may have changed, and publishing the track again may have failed. */
    resume() {
      refreshMicState()
      if (microphoneOf(room)) return void processing.applyVoiceProcessing()
      if (state.micPending !== null) return
      captured?.stop()
      if (wanted.mic) set(true).catch(link.notify)
    },
  }
}
