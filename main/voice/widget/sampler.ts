/*
 * Pictures the display behind the widget at intervals and turns the picture into a light or dark
 * tone for the rows. A tick goes from `sample` through `captureBehind` to `judge`, and `publish`
 * reports the tones if they differ from the last ones. The closure keeps the tones and candidates
 * between ticks. Ending it clears the tones, so the caller may still get one last report then.
 */
import { isDeepStrictEqual } from 'node:util'
import type { DesktopCapturer, Rectangle, Screen } from 'electron'
import type { ScreenAccess } from '../screen-permission'
import { rowBackdropLuminance, textToneFor, type Backdrop, type TextTones } from './text-tones'

const SAMPLE_MS = 2_000
const BACK_OFF_MS = 6_000

interface SamplerTarget {
  bounds: Rectangle
  /** The ids of the users in the rows, from the top. If there are none, only `empty`. */
  rowKeys: string[]
}

interface Machine {
  screen: Pick<Screen, 'getDisplayMatching'>
  desktopCapturer: Pick<DesktopCapturer, 'getSources'>
  readScreenPermission: ScreenAccess['readScreenPermission']
}

/** Watches the screen behind a transparent widget and reports each row's text tone. Returns a function that ends it. */
export function sampleVoiceWidgetTextTones(
  getTarget: () => SamplerTarget | null,
  onTones: (tones: TextTones) => void,
  { screen, desktopCapturer, readScreenPermission }: Machine,
): () => void {
  let stopped = false
  let busy = false
  let notBefore = 0
  let published: TextTones = {}
  /** New tones that were seen once. A tone changes only if two samples in a row agree, so a flash changes nothing. */
  let candidates: TextTones = {}

  function publish(tones: TextTones) {
    if (!isDeepStrictEqual(tones, published)) onTones((published = tones))
  }

  function backOff() {
    candidates = {}
    publish({})
    notBefore = performance.now() + BACK_OFF_MS
  }

  async function captureBehind(bounds: Rectangle): Promise<Backdrop | null> {
    const display = screen.getDisplayMatching(bounds)
    const sources = await desktopCapturer.getSources({
      types: ['screen'],
      thumbnailSize: { width: 320, height: 320 },
      fetchWindowIcons: false,
    })
    const picture = sources.find(({ display_id }) => display_id === String(display.id))?.thumbnail
    if (!picture || picture.isEmpty()) return null
    return { ...picture.getSize(), pixels: picture.toBitmap(), display: display.bounds }
  }

  function judge(backdrop: Backdrop | null, { bounds, rowKeys }: SamplerTarget) {
    const tones: TextTones = {}
    const seenOnce: TextTones = {}
    for (const [row, key] of rowKeys.entries()) {
      const luminance = backdrop && rowBackdropLuminance(backdrop, bounds, row, key === 'empty')
      // Without a picture or measurable pixels the row gets no tone, and its old one is forgotten.
      if (luminance === null) continue
      const shown = published[key]
      const tone = textToneFor(luminance, shown)
      // A row without a tone takes the first one at once. From light, the samples dark, light,
      // dark change nothing, because the light one empties the candidate. Two dark ones in a row
      // switch it at the second.
      const waits = shown && tone !== shown && candidates[key] !== tone
      tones[key] = waits ? shown : tone
      if (waits) seenOnce[key] = tone
    }
    candidates = seenOnce
    publish(tones)
  }

  async function sample() {
    const target = busy || performance.now() < notBefore ? null : getTarget()
    if (!target) return
    if (readScreenPermission() !== 'granted') return backOff()
    // The capture takes time. If the window moved, the rows changed or the widget got its
    // background meanwhile, the picture no longer fits the target and is dropped.
    const isCurrent = () => !stopped && isDeepStrictEqual(getTarget(), target)
    busy = true
    try {
      const backdrop = await captureBehind(target.bounds)
      if (isCurrent()) judge(backdrop, target)
    } catch {
      if (isCurrent()) backOff()
    } finally {
      busy = false
    }
  }

  const timer = setInterval(() => void sample(), SAMPLE_MS).unref()
  void sample()
  return () => {
    stopped = true
    clearInterval(timer)
    publish({})
  }
}
