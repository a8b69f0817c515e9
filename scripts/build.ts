import { rm } from 'node:fs/promises'
import path from 'node:path'
import { rolldown, watch, type InputOptions, type OutputOptions } from 'rolldown'
import { build as buildPages } from 'vite'
import { root } from './root'

interface Bundle {
  input: InputOptions
  output: OutputOptions
}

const bridgeNames = ['main-window', 'notification-card', 'voice-widget'] as const

export function mainBundle(mode: 'development' | 'production'): Bundle {
  return {
    input: {
      input: { main: path.join(root, 'main/app/main.ts') },
      platform: 'node',
      external: ['electron'],
      transform: { define: { 'import.meta.env.MODE': JSON.stringify(mode) } },
    },
    output: { dir: path.join(root, 'out/main'), format: 'esm', sourcemap: true, entryFileNames: '[name].js' },
  }
}

/** One self-contained CommonJS file each: a sandboxed page may require nothing but the shell's module. */
function bridgeBundle(name: (typeof bridgeNames)[number]): Bundle {
  return {
    input: { input: { [name]: path.join(root, `bridge/${name}.ts`) }, platform: 'browser', external: ['electron'] },
    output: { dir: path.join(root, 'out/bridge'), format: 'cjs', entryFileNames: '[name].cjs' },
  }
}

function bundles(mode: 'development' | 'production'): Bundle[] {
  return [mainBundle(mode), ...bridgeNames.map(bridgeBundle)]
}

export async function buildAll() {
  await rm(path.join(root, 'out'), { recursive: true, force: true })
  await Promise.all([
    ...bundles('production').map(async ({ input, output }) => {
      const bundle = await rolldown(input)
      await bundle.write(output)
      await bundle.close()
    }),
    buildPages({ configFile: path.join(root, 'vite.config.ts'), logLevel: 'warn' }),
  ])
}

/** Rebuilds the main process and the bridge scripts on every change; the pages come from the development server. */
export function watchShellSide(onBuilt: () => void) {
  const watcher = watch(bundles('development').map(({ input, output }) => ({ ...input, output })))
  watcher.on('event', (event) => {
    if (event.code === 'END') onBuilt()
    if (event.code === 'ERROR') console.error(event.error)
  })
  return watcher
}

if (process.argv[1] && path.resolve(process.argv[1]) === path.join(root, 'scripts/build.ts')) await buildAll()
