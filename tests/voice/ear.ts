import type { Page } from 'playwright-core'
import { wav } from '../../scripts/wav'

interface Probes {
  /** On everything that is connected to the speakers. */
  analysers: AnalyserNode[]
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
  const installed: Probes = { analysers: [], captures: [], hasMicrophone: true }
  Object.assign(window, { probes: installed })

  const connect = AudioNode.prototype.connect as (this: AudioNode, ...to: unknown[]) => AudioNode
  AudioNode.prototype.connect = function (this: AudioNode, ...to: unknown[]) {
    if (to[0] instanceof AudioDestinationNode) {
      // The largest window, two thirds of a second: whole syllables.
      const analyser = new AnalyserNode(this.context, { fftSize: 32_768 })
      installed.analysers.push(analyser)
      connect.call(this, analyser)
      // Without a way from a source to the speakers it may stand still, and repeat for ever what it heard last.
      const silence = new ConstantSourceNode(this.context, { offset: 0 })
      const muted = new GainNode(this.context, { gain: 0 })
      connect.call(silence, analyser)
      connect.call(analyser, muted)
      connect.call(muted, to[0])
      silence.start()
    }
    return connect.apply(this, to)
  } as typeof AudioNode.prototype.connect

  const capture = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
  navigator.mediaDevices.getUserMedia = async (constraints) => {
    if (!installed.hasMicrophone) throw new DOMException('Requested device not found', 'NotFoundError')
    const stream = await capture(constraints)
    installed.captures.push(...stream.getTracks())
    return stream
  }
}

/** Listens at a page's speakers and stands at its microphone's socket, from the page's next load on. */
export async function attachEar(page: Page) {
  await page.addInitScript(installProbes)
  return {
    /** The mean level of what was just played, from 0 to 1. */
    level: () =>
      page.evaluate(() => {
        const samples = new Float32Array(32_768)
        let power = 0
        for (const analyser of probes.analysers.filter(({ context }) => context.state === 'running')) {
          analyser.getFloatTimeDomainData(samples)
          power += samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length
        }
        return Math.sqrt(power)
      }),
    /** Starts to listen closely; what it returns ends that, and gives the loudest sample played meanwhile. */
    async watchPeak() {
      const watch = await page.evaluateHandle(() => {
        const samples = new Float32Array(32_768)
        const heard = { peak: 0, timer: 0 }
        heard.timer = window.setInterval(() => {
          for (const analyser of probes.analysers.filter(({ context }) => context.state === 'running')) {
            analyser.getFloatTimeDomainData(samples)
            for (const sample of samples) heard.peak = Math.max(heard.peak, Math.abs(sample))
          }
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
