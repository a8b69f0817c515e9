import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { chromium } from 'playwright-core'
import { findBrowser } from '../../../../scripts/browser.mjs'

/**
 * Paints the posters of the demo events, each from the shader with the same name. Run it after a shader has changed:
 * `npx tsx dev/platform/pictures/posters/paint.ts isles-night-league`. Without a graphics card it takes minutes.
 */

const posters: Record<string, Partial<Painting> & { shader?: string }> = {
  'convoy-relay': {},
  // Drawn in dots of four by four pixels, like the game.
  'dungeon-sprint': { dot: 4, samples: 1 },
  'isles-night-league': {},
  'starport-autumn': {},
  'tiles-beast-night': {},
  'winter-blocks-cup': {},
  // A second picture of the same event, for its introduction.
  'winter-blocks-cup-site': { shader: 'winter-blocks-cup', view: 1, samples: 1 },
}

interface Painting {
  source: string
  /** The number of one of the shader's points of view. */
  view: number
  /** How many samples are taken along each side of a dot. */
  samples: number
  dot: number
}

/** Runs in the page: it can use nothing from outside this function. */
async function paint({ source, view, samples, dot }: Painting) {
  const [width, height] = [1920, 1080]
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d', { alpha: false })!
  context.imageSmoothingEnabled = false

  // Painted in strips, because a browser without a graphics card aborts a long call.
  const strip = 5
  const brush = Object.assign(document.createElement('canvas'), { width: width / dot, height: strip })
  const gl = brush.getContext('webgl2', { preserveDrawingBuffer: true })!
  const program = gl.createProgram()
  const corners = `#version 300 es
    void main() { gl_Position = vec4(gl_VertexID == 1 ? 3 : -1, gl_VertexID == 2 ? 3 : -1, 0, 1); }`
  for (const [type, code] of [
    [gl.VERTEX_SHADER, corners],
    [gl.FRAGMENT_SHADER, source],
  ] as const) {
    const shader = gl.createShader(type)!
    gl.shaderSource(shader, code)
    gl.compileShader(shader)
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(`${gl.getShaderInfoLog(shader)}`)
    gl.attachShader(program, shader)
  }
  gl.linkProgram(program)
  gl.useProgram(program)
  gl.uniform2f(gl.getUniformLocation(program, 'size'), width / dot, height / dot)
  gl.uniform1i(gl.getUniformLocation(program, 'samples'), samples)
  gl.uniform1i(gl.getUniformLocation(program, 'view'), view)
  const corner = gl.getUniformLocation(program, 'corner')
  for (let top = 0; top < height / dot; top += strip) {
    gl.uniform2f(corner, 0, height / dot - top - strip)
    gl.drawArrays(gl.TRIANGLES, 0, 3)
    context.drawImage(brush, 0, top * dot, width, strip * dot)
    await new Promise((resolve) => setTimeout(resolve))
  }

  // Puts a glow around the bright parts.
  const shine = Object.assign(document.createElement('canvas'), { width, height })
  const light = shine.getContext('2d', { alpha: false })!
  context.globalCompositeOperation = 'screen'
  for (const [radius, strength] of [
    [6.5, 0.6],
    [32, 0.4],
  ] as const) {
    light.filter = `brightness(0.55) contrast(2.4) blur(${radius}px)`
    light.drawImage(canvas, 0, 0)
    context.globalAlpha = strength
    context.drawImage(shine, 0, 0)
  }

  const small = Object.assign(document.createElement('canvas'), { width: 640, height: 360 })
  const smaller = small.getContext('2d', { alpha: false })!
  smaller.imageSmoothingQuality = 'high'
  smaller.drawImage(canvas, 0, 0, 640, 360)
  return [canvas, small].map((picture) => picture.toDataURL('image/webp', 0.84).split(',')[1]!)
}

const read = (name: string) => readFileSync(path.join(import.meta.dirname, `${name}.glsl`), 'utf8')
const browser = await chromium.launch({
  executablePath: findBrowser() ?? undefined,
  args: ['--enable-unsafe-swiftshader', '--disable-gpu-watchdog'],
})
try {
  const page = await browser.newPage()
  const wanted = process.argv.slice(2)
  for (const [name, { shader = name, ...settings }] of Object.entries(posters)) {
    if (wanted.length && !wanted.includes(name)) continue
    const source = read('common') + read(shader)
    const pictures = await page.evaluate(paint, { source, view: 0, samples: 2, dot: 1, ...settings })
    for (const [index, suffix] of (shader === name ? ['', '-small'] : ['']).entries())
      writeFileSync(
        path.join(import.meta.dirname, '../events', `${name}${suffix}.webp`),
        pictures[index]!,
        'base64',
      )
  }
} finally {
  await browser.close()
}
