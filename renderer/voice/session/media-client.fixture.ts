import { vi } from 'vitest'

// A replacement for the media client, as far as voice uses it. It has three habits of the real one: a muted track keeps
// its capture, a failed connect first emits `Disconnected`, and leaving stops only published tracks.

export const RoomEvent = new Proxy({}, { get: (_events, name) => name })
export const DisconnectReason = RoomEvent
export const ConnectionState = {
  Connected: 'connected',
  Reconnecting: 'reconnecting',
  SignalReconnecting: 'signal',
}
export const Track = { Kind: { Audio: 'audio' }, Source: { Microphone: 'microphone' } }

/** The calls that take time or can fail. Tests delay the next call or let it fail. */
export const outside = {
  connect: vi.fn(async (_url: string, _token: string, _options?: object) => {}),
  capture: vi.fn(async () => {}),
  attachProcessor: vi.fn(async () => {}),
  publish: vi.fn(async () => {}),
  switchDevice: vi.fn(async (_kind: string, _id: string) => {}),
}
export const rooms: Room[] = []
export const captures: LocalTrack[] = []

class Mix extends EventTarget {
  isClosed = false
  isRunning = false
  private isStarting = false
  private isStuck = false
  private hasFailed = false
  private lastTime = 0

  constructor() {
    super()
    mixes.push(this)
  }
  /** Stands still while the context isn't running. */
  get currentTime() {
    if (this.isRunning) this.lastTime = Date.now()
    return this.lastTime
  }
  createGain = () => ({ gain: { value: 1 } })
  close = async () => void (this.isClosed = true)

  async resume() {
    if (this.isRunning) return
    if (this.hasFailed) return new Promise<void>(() => {})
    this.isStarting = true
    await Promise.resolve()
    this.isStarting = false
    this.isRunning = !this.isStuck
  }

  /** As in the browser, a context that is suspended while it starts never runs again. */
  async suspend() {
    this.isStuck ||= this.isStarting
    this.isRunning = this.hasFailed = false
  }

  /** Simulates that the sound device is lost, and that the browser has failed to restart the context. */
  loseDevice() {
    this.lastTime = this.currentTime
    this.isRunning = false
    this.hasFailed = true
    this.dispatchEvent(new Event('error'))
  }
}
export const mixes: Mix[] = []
vi.stubGlobal('AudioContext', Mix)

interface Processor {
  name: string
  config: { transmit?: boolean; gain: number }
}

class LocalTrack {
  isMuted = false
  mediaStreamTrack = { enabled: true, readyState: 'live' }
  processor?: Processor

  constructor(public settings: { noiseSuppression: boolean }) {}

  /** Whether other people would hear the track if it were published. */
  get isAudible() {
    const { enabled, readyState } = this.mediaStreamTrack
    return enabled && readyState === 'live' && this.processor?.config.transmit !== false
  }

  getProcessor = () => this.processor
  getSourceTrackSettings = () => this.settings
  stopProcessor = async () => void (this.processor = undefined)
  stop = () => void (this.mediaStreamTrack.readyState = 'ended')

  async setProcessor(processor: Processor) {
    await outside.attachProcessor()
    this.processor = processor
  }

  async restartTrack(settings = this.settings) {
    this.stop()
    await outside.capture()
    this.settings = settings
    this.mediaStreamTrack = { enabled: !this.isMuted, readyState: 'live' }
  }
}

export class Room {
  track?: LocalTrack
  /** Whether the track was audible when it was published. */
  publishedAudible = false
  isClosed = false
  activeSpeakers: object[] = []
  private readonly listeners: [string, (...args: unknown[]) => void][] = []

  constructor(public options: object) {
    rooms.push(this)
  }

  on = (event: string, listener: (...args: unknown[]) => void) => this.listeners.push([event, listener])
  emit(event: string, ...args: unknown[]) {
    for (const [heard, listener] of this.listeners) if (heard === event) listener(...args)
  }

  switchActiveDevice = outside.switchDevice

  async connect(url: string, token: string, options?: object) {
    try {
      await outside.connect(url, token, options)
    } catch (error) {
      this.emit('Disconnected')
      throw error
    }
    this.emit('ConnectionStateChanged', 'connected')
    this.emit('Connected')
  }

  async disconnect() {
    this.isClosed = true
    this.track?.stop()
    this.emit('Disconnected')
  }

  /** Simulates that another participant publishes a microphone. */
  subscribe(identity: string) {
    const element = document.createElement('audio')
    let plugins: GainNode[] = []
    const track = {
      kind: 'audio',
      setWebAudioPlugins: (nodes: GainNode[]) => void (plugins = nodes),
      attach: () => element,
      detach: () => [],
    }
    this.emit('TrackSubscribed', track, {}, { identity })
    return {
      element,
      volume: () => plugins[0]?.gain.value,
      unsubscribe: () => this.emit('TrackUnsubscribed', track),
    }
  }

  localParticipant = {
    getTrackPublication: () =>
      this.track && { track: this.track, audioTrack: this.track, isMuted: this.track.isMuted },
    async createTracks({ audio }: { audio: { noiseSuppression: boolean } }) {
      await outside.capture()
      captures.push(new LocalTrack(audio))
      return captures.slice(-1)
    },
    publishTrack: async (track: LocalTrack) => {
      await outside.publish()
      // If two tracks come from the same source, the first is the one that is found.
      this.track ??= track
      this.publishedAudible = track.isAudible
      this.emit('LocalTrackPublished')
    },
    unpublishTrack: async (track: LocalTrack) => {
      track.stop()
      if (this.track !== track) return
      this.track = undefined
      this.emit('LocalTrackUnpublished')
    },
    setMicrophoneEnabled: async (enabled: boolean) => {
      const { track } = this
      if (!track || track.isMuted !== enabled) return
      if (enabled && track.mediaStreamTrack.readyState === 'ended') await track.restartTrack()
      track.isMuted = !enabled
      track.mediaStreamTrack.enabled = enabled
      this.emit(enabled ? 'TrackUnmuted' : 'TrackMuted', {}, this.localParticipant)
    },
  }
}
