// This file is only loaded when it is needed, because it contains the noise suppressor.
import { openGraph, PROCESSOR_NAME, silentLevel, type ProcessorEvents, type VoiceGraph } from './graph'
import type { VoiceProcessingConfig } from './messages'

/** Runs the worklet on a published microphone; the media client calls `init`, `restart` and `destroy`. */
export class VoiceProcessor {
  readonly name = PROCESSOR_NAME
  processedTrack?: MediaStreamTrack
  private graph?: VoiceGraph

  constructor(
    public config: VoiceProcessingConfig,
    readonly events: ProcessorEvents,
  ) {}

  async init({ track }: { track: MediaStreamTrack }) {
    this.graph = await openGraph(track, () => this.config, this.events)
    this.graph.setConfig(this.config)
    this.processedTrack = this.graph.output
  }

  async restart({ track }: { track: MediaStreamTrack }) {
    this.graph?.connectSource(track)
  }

  async destroy() {
    const { graph } = this
    this.graph = undefined
    this.processedTrack = undefined
    await graph?.close()
    this.events.onLevel(silentLevel())
  }

  setConfig(config: VoiceProcessingConfig) {
    this.config = config
    this.graph?.setConfig(config)
  }
}

export interface MicTest {
  setConfig(config: VoiceProcessingConfig): void
  stop(): Promise<void>
}

/** Runs the same processing on a separate capture, for a level meter. Nothing is played or sent. */
export async function startMicTest(
  constraints: MediaTrackConstraints,
  config: VoiceProcessingConfig,
  events: ProcessorEvents,
): Promise<MicTest> {
  const capture = await navigator.mediaDevices.getUserMedia({ audio: constraints })
  const stopCapture = () => capture.getTracks().forEach((track) => track.stop())
  try {
    const graph = await openGraph(capture.getAudioTracks()[0]!, () => config, events)
    return {
      setConfig: graph.setConfig,
      async stop() {
        stopCapture()
        const closed = graph.close()
        events.onLevel(silentLevel())
        await closed
      },
    }
  } catch (error) {
    stopCapture()
    throw error
  }
}
