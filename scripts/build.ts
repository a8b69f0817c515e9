import { spawnSync } from 'node:child_process'
import { mkdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { debugIdPlugin } from '@vostrala/obs/debug-id-plugin'
import { rolldown, watch, type InputOptions, type OutputOptions } from 'rolldown'
import { build as buildPages } from 'vite'
import type { BuildInfo } from '../main/runtime/build-info'
import { root } from './root'

interface Bundle {
  input: InputOptions
  output: OutputOptions
}

const bridgeNames = ['main-window', 'notification-card', 'notification-view', 'voice-widget'] as const

const target = path.join(root, 'out')

/** Sources that came without their history have no revision. */
function buildInfo(): BuildInfo {
  const git = (...args: string[]) =>
    spawnSync('git', args, { cwd: root, encoding: 'utf8' }).stdout?.trim() ?? ''
  return {
    revision: git('rev-parse', 'HEAD'),
    builtAt: new Date().toISOString(),
    modified: git('--no-optional-locks', 'status', '--porcelain') !== '',
  }
}

function mainBundle(folder: string): Bundle {
  return {
    input: {
      input: { main: path.join(root, 'main/app/main.ts') },
      platform: 'node',
      // The second one's tables are large and load only where a machine needs them.
      external: ['electron', 'iconv-lite'],
      plugins: [debugIdPlugin()],
      transform: { define: { 'import.meta.env.BUILD_INFO': JSON.stringify(buildInfo()) } },
    },
    output: { dir: path.join(folder, 'main'), format: 'esm', sourcemap: true, entryFileNames: '[name].js' },
  }
}

/** One self-contained CommonJS file each: a sandboxed page may require nothing but the shell's module. */
function bridgeBundle(name: (typeof bridgeNames)[number], folder: string): Bundle {
  return {
    input: {
      input: { [name]: path.join(root, `bridge/${name}.ts`) },
      platform: 'browser',
      external: ['electron'],
    },
    output: { dir: path.join(folder, 'bridge'), format: 'cjs', entryFileNames: '[name].cjs' },
  }
}

function bundles(folder = target): Bundle[] {
  return [mainBundle(folder), ...bridgeNames.map((name) => bridgeBundle(name, folder))]
}

/** Builds beside and moves in at the end: who starts the client meanwhile finds a whole build, the old or the new one. */
export async function buildAll() {
  const fresh = path.join(root, `.dev/build-${process.pid}`)
  const old = path.join(fresh, 'old')
  await Promise.all([
    ...bundles(fresh).map(async ({ input, output }) => {
      const bundle = await rolldown(input)
      await bundle.write(output)
      await bundle.close()
    }),
    buildPages({
      configFile: path.join(root, 'vite.config.ts'),
      logLevel: 'warn',
      build: { outDir: path.join(fresh, 'renderer') },
    }),
  ])
  await mkdir(old)
  await mkdir(target, { recursive: true })
  for (const part of ['main', 'bridge', 'renderer']) {
    await rename(path.join(target, part), path.join(old, part)).catch(() => {})
    await rename(path.join(fresh, part), path.join(target, part))
  }
  await rm(fresh, { recursive: true, force: true })
}

/** Rebuilds the main process and the bridge scripts on every change; the pages come from the development server. */
export function watchShellSide(onBuilt: () => void) {
  const watcher = watch(bundles().map(({ input, output }) => ({ ...input, output })))
  watcher.on('event', (event) => {
    if (event.code === 'END') onBuilt()
    if (event.code === 'ERROR') console.error(event.error)
  })
  return watcher
}

if (process.argv[1] && path.resolve(process.argv[1]) === path.join(root, 'scripts/build.ts')) await buildAll()
