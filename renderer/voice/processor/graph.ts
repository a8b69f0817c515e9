import rnnoiseDataUrl from '@jitsi/rnnoise-wasm/dist/rnnoise.wasm?url&inline'
import { outliveDevice } from '../outlive-device'
import type {
  FromWorklet,
  ToWorklet,
  VoiceLevel,
  VoiceProcessingConfig,
  VoiceWorkletOptions,
} from './messages'
// The worklet needs its own file: the page's policy doesn't allow worklets from blob or data URLs.
// oxlint-disable-next-line import/default -- the bundler turns this import into the file's address
import workletUrl from './worklet?worker&url'

export const PROCESSOR_NAME = 'vsl-voice-processor'

export interface ProcessorEvents {
  onLevel(level: VoiceLevel): void
  /** Called if the noise suppressor couldn't be loaded. Everything else works. */
  onUnavailable(reason: string): void
}

export const silentLevel = (): VoiceLevel => ({ db: -100, open: false })

let rnnoise: VoiceWorkletOptions['wasm'] = null

function rnnoiseBytes() {
  try {
    rnnoise ??= Uint8Array.from(atob(rnnoiseDataUrl.split(',')[1]!), (byte) => byte.charCodeAt(0))
  } catch {
    // Without these bytes, the worklet still works, and reports that the noise suppressor is missing.
  }
  return rnnoise
}

export type VoiceGraph = Awaited<ReturnType<typeof openGraph>>

/**
 * Sends a microphone track through the worklet, in a separate audio context. `output` is the resulting mono track.
 * `currentConfig` is called after the script has loaded, because the configuration may change until then.
 */
export async function openGraph(
  track: MediaStreamTrack,
  currentConfig: () => VoiceProcessingConfig,
  events: ProcessorEvents,
) {
  const context = new AudioContext({ sampleRate: 48_000, latencyHint: 'interactive' })
  outliveDevice(context)
  const closeContext = () => context.close().catch(() => {})
  try {
    await context.audioWorklet.addModule(workletUrl)
    const node = new AudioWorkletNode(context, PROCESSOR_NAME, {
      numberOfInputs: 1,
      numberOfOutputs: 1,
      outputChannelCount: [1],
      processorOptions: { wasm: rnnoiseBytes(), config: currentConfig() } satisfies VoiceWorkletOptions,
    })
    const post = (message: ToWorklet) => node.port.postMessage(message)
    node.port.onmessage = ({ data }: MessageEvent<FromWorklet>) =>
      data.type === 'level'
        ? events.onLevel({ db: data.db, open: data.open })
        : events.onUnavailable(data.reason)

    const destination = context.createMediaStreamDestination()
    destination.channelCount = 1
    node.connect(destination)
    const output = destination.stream.getAudioTracks()[0]!

    let source: MediaStreamAudioSourceNode | undefined
    function connectSource(from: MediaStreamTrack) {
      source?.disconnect()
      source = context.createMediaStreamSource(new MediaStream([from]))
      source.connect(node)
    }
    connectSource(track)
    if (context.state === 'suspended') await context.resume()

    return {
      output,
      connectSource,
      setConfig: (config: VoiceProcessingConfig) => post({ type: 'config', config }),
      async close() {
        source?.disconnect()
        post({ type: 'destroy' })
        node.port.onmessage = null
        node.disconnect()
        output.stop()
        await closeContext()
      },
    }
  } catch (error) {
    await closeContext()
    throw error
  }
}
