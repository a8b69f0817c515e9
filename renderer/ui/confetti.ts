const sides = [
  { angle: 60, origin: { x: 0.12, y: 0.68 } },
  { angle: 120, origin: { x: 0.88, y: 0.68 } },
]
const looks = {
  colors: ['#68d9ff', '#ffce73', '#be9aff', '#7fe0b1', '#ffffff'],
  ticks: 200,
  gravity: 0.9,
  decay: 0.92,
  scalar: 0.9,
}
const SECOND_WAVE_MS = 130

/** Shows confetti on a canvas over the window, unless the user wants reduced motion. Returns a function to end it. */
export function burstConfetti(canvas: HTMLCanvasElement): () => void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return () => {}
  let stopped = false
  let clear = () => {}

  async function fire() {
    const { default: confetti } = await import('canvas-confetti')
    if (stopped) return
    const launch = confetti.create(canvas, { resize: true, disableForReducedMotion: true })
    const wave = (particleCount: number, startVelocity: number, spread: number) => {
      for (const side of sides) void launch({ ...looks, ...side, particleCount, startVelocity, spread })
    }
    wave(70, 45, 65)
    const second = setTimeout(() => wave(30, 35, 80), SECOND_WAVE_MS)
    clear = () => {
      clearTimeout(second)
      launch.reset()
    }
  }

  void fire()
  return () => {
    stopped = true
    clear()
  }
}
