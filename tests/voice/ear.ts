import type { Page } from 'playwright-core'
import { wav } from '../../scripts/wav'

interface Probes {
  /** The last 0.7 s, long enough for whole syllables, of every source that is connected to the speakers. */
  played: () => Float32Array[]
  captures: MediaStreamTrack[]
  hasMicrophone: boolean
}

declare const probes: Probes

/** An "ah" in syllables: the browser takes a steady tone for noise and removes it. */
export const speech = () =>
  wav(48_000, 2, (time) => {
    const phase = 2 * Math.PI * 140 * time + 6 * Math.sin(2 * Math.PI * 3 * time)
    const formant = (pitch: number, at: number) => 1 / (1 + ((pitch - at) / 120) ** 2)
    let sum = 0
    for (let n = 1; n <= 24; n++)
      sum += Math.sin(n * phase) * (0.5 / n + formant(140 * n, 700) + 0.5 * formant(140 * n, 1200))
    return 0.15 * sum * Math.abs(Math.sin(2 * Math.PI * 2 * time))
  })

function installProbes() {
  /** One analyser for each node that is connected to the speakers. */
  const listening = new Map<AudioNode, { analyser: AnalyserNode; startedAt: number }>()
  const installed: Probes = {
    played: () =>
      [...listening.values()].map(({ analyser, startedAt }) => {
        const { state, currentTime, sampleRate } = analyser.context
        const samples = new Float32Array(analyser.fftSize)
        analyser.getFloatTimeDomainData(samples)
        // After a pause, the analyser still holds samples from before the pause. These are cut off.
        const since = state === 'running' ? Math.floor((currentTime - startedAt) * sampleRate) : 0
        return samples.subarray(Math.max(0, samples.length - since))
      }),
    captures: [],
    hasMicrophone: true,
  }
  Object.assign(window, { probes: installed })

  const { connect, disconnect } = AudioNode.prototype as unknown as Record<
    'connect' | 'disconnect',
    (this: AudioNode, ...nodes: unknown[]) => AudioNode
  >
  AudioNode.prototype.connect = function (this: AudioNode, ...to: unknown[]) {
    if (to[0] instanceof AudioDestinationNode) {
      const { context } = this
      const ear = { analyser: new AnalyserNode(context, { fftSize: 32_768 }), startedAt: context.currentTime }
      context.addEventListener('statechange', () => (ear.startedAt = context.currentTime))
      listening.set(this, ear)
      connect.call(this, ear.analyser)
    }
    return connect.apply(this, to)
  } as typeof AudioNode.prototype.connect
  // An analyser without input would repeat its last samples for ever.
  AudioNode.prototype.disconnect = function (this: AudioNode, ...from: unknown[]) {
    if (!from.length || from[0] instanceof AudioDestinationNode) listening.delete(this)
    return disconnect.apply(this, from)
  } as typeof AudioNode.prototype.disconnect

  const capture = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
  navigator.mediaDevices.getUserMedia = async (constraints) => {
    if (!installed.hasMicrophone) throw new DOMException('Requested device not found', 'NotFoundError')
    const stream = await capture(constraints)
    installed.captures.push(...stream.getTracks())
    return stream
  }
}

/** Measures what the page plays, and can unplug its microphone. Works from the page's next load on. */
export async function attachEar(page: Page) {
  await page.addInitScript(installProbes)
  return {
    /** The mean level of what was just played, from 0 to 1. */
    level: () =>
      page.evaluate(() => {
        let power = 0
        for (const samples of probes.played())
          power += samples.reduce((sum, sample) => sum + sample * sample, 0) / (samples.length || 1)
        return Math.sqrt(power)
      }),
    /** Starts to measure the peak. The returned function ends this and returns the loudest sample played meanwhile. */
    async watchPeak() {
      const watch = await page.evaluateHandle(() => {
        const heard = { peak: 0, timer: 0 }
        heard.timer = window.setInterval(() => {
          for (const samples of probes.played())
            for (const sample of samples) heard.peak = Math.max(heard.peak, Math.abs(sample))
        }, 100)
        return heard
      })
      return () => watch.evaluate(({ peak, timer }) => (clearInterval(timer), peak))
    },
    liveCaptures: () =>
      page.evaluate(() => probes.captures.filter(({ readyState }) => readyState === 'live').length),
    plugIn: () => page.evaluate(() => void (probes.hasMicrophone = true)),
    unplug: () =>
      page.evaluate(() => {
        probes.hasMicrophone = false
        for (const track of probes.captures.filter(({ readyState }) => readyState === 'live')) {
          track.stop()
          track.dispatchEvent(new Event('ended'))
        }
      }),
  }
}
