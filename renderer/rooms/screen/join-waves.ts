export const WAVE_SECONDS = 4.6
export const WAVE_COUNT = 3
export const WAVE_SPACING = WAVE_SECONDS / WAVE_COUNT
/** The two control points of the waves' easing curve. */
export const WAVE_EASING = [0.2, 0.6, 0.3, 1] as const

const START_RADIUS = 10
const GROWTH = 74
/** The share of a flash's cycle after which it is brightest. The cycle is as long as the spacing of the waves. */
const FLASH_PEAK = 0.42

const bezier = (first: number, second: number, at: number) =>
  3 * (1 - at) ** 2 * at * first + 3 * (1 - at) * at ** 2 * second + at ** 3

/** Returns the part of a wave's duration, from 0 to 1, that it needs to cover `share` of its way. */
function timeToReach(share: number): number {
  const [x1, y1, x2, y2] = WAVE_EASING
  let [low, high] = [0, 1]
  for (let step = 0; step < 40; step++) {
    const middle = (low + high) / 2
    if (bezier(y1, y2, middle) < share) low = middle
    else high = middle
  }
  return bezier(x1, x2, (low + high) / 2)
}

/** The satellites' places, in px from the centre, and the delay that makes each one flash when a wave passes it. */
export const satellites = [0, 1, 3, 4, 6].map((place) => {
  const angle = -Math.PI / 2 + (place * 2 * Math.PI) / 7
  const radius = 56 + ((37 * place) % 26)
  return {
    x: Math.cos(angle) * radius * 1.35,
    y: Math.sin(angle) * radius * 0.78,
    delay: timeToReach((radius - START_RADIUS) / GROWTH) * WAVE_SECONDS - FLASH_PEAK * WAVE_SPACING,
  }
})
