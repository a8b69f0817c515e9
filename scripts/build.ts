import { spawnSync } from 'node:child_process'
import { mkdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { debugIdPlugin } from '@vostrala/obs/debug-id-plugin'
import { rolldown, watch, type InputOptions, type OutputOptions } from 'rolldown'
import { build as buildPages } from 'vite'
import { isLocked, takeLock } from '../dev/shell/lock'
import type { BuildInfo } from '../main/runtime/build-info'
import { forgetBuild, isBuilt, noteBuild, readSources } from './build-stamp'
import { root } from './root'

interface Bundle {
  input: InputOptions
  output: OutputOptions
}

const bridgeNames = ['main-window', 'notification-card', 'notification-view', 'voice-widget'] as const

const target = path.join(root, 'out')

/** `revision` is empty if the sources aren't in a Git repository. */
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
      // `iconv-lite` isn't bundled, because its tables are large and only some machines load them.
      external: ['electron', 'iconv-lite'],
      plugins: [debugIdPlugin()],
      transform: { define: { 'import.meta.env.BUILD_INFO': JSON.stringify(buildInfo()) } },
    },
    output: { dir: path.join(folder, 'main'), format: 'esm', sourcemap: true, entryFileNames: '[name].js' },
  }
}

/** Each bridge script is a single CommonJS file, because a sandboxed page can only require the shell's module. */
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

/** Runs `work` in one process at a time. Several test runs may want a build at the same time, and the others wait. */
async function alone(work: () => Promise<void>) {
  const folder = path.join(root, '.dev/build')
  const claim = () => takeLock(folder, { args: [], directory: root, data: null }, () => {})
  let release = claim()
  while (!release) {
    await setTimeout(50)
    if (!isLocked(folder)) release = claim()
  }
  await work().finally(release)
}

/** Builds in another folder and moves the result to `out/` at the end. Until then, clients start with the old build. */
async function build() {
  const built = readSources()
  const fresh = path.join(root, '.dev/fresh-build')
  // A failed build may have left files in this folder.
  await rm(fresh, { recursive: true, force: true })
  await buildInto(fresh)
  await moveIn(fresh)
  noteBuild(built)
  await rm(fresh, { recursive: true, force: true })
}

async function buildInto(folder: string) {
  // The build is later moved up by one folder. The paths in the source maps must be right for that place.
  const sourcemapPathTransform = (source: string) => source.replace(/^\.\.\//, '')
  await Promise.all([
    ...bundles(folder).map(async ({ input, output }) => {
      const bundle = await rolldown(input)
      await bundle.write({ ...output, sourcemapPathTransform })
      await bundle.close()
    }),
    buildPages({
      configFile: path.join(root, 'vite.config.ts'),
      logLevel: 'warn',
      build: {
        outDir: path.join(folder, 'renderer'),
        rolldownOptions: { output: { sourcemapPathTransform } },
      },
    }),
  ])
}

async function moveIn(fresh: string) {
  const old = path.join(fresh, 'old')
  await mkdir(old)
  await mkdir(target, { recursive: true })
  forgetBuild()
  for (const part of ['main', 'bridge', 'renderer']) {
    await rename(path.join(target, part), path.join(old, part)).catch(() => {})
    await rename(path.join(fresh, part), path.join(target, part))
  }
}

export const buildAll = () => alone(build)

/** Builds the client if its sources have changed. Another process may have done this while this one was waiting. */
export async function buildChanges() {
  if (isBuilt()) return
  await alone(async () => {
    if (isBuilt()) return
    console.log('[build] The sources have changed: building')
    await build()
  })
}

/** Rebuilds the main process and the bridge scripts on every change; the pages come from the development server. */
export function watchShellSide(onBuilt: () => void) {
  const watcher = watch(bundles().map(({ input, output }) => ({ ...input, output })))
  watcher.on('event', (event) => {
    // From now on, the main process in `out/` may be newer than the pages, so `out/` is no complete build.
    if (event.code === 'START') forgetBuild()
    if (event.code === 'END') onBuilt()
    if (event.code === 'ERROR') console.error(event.error)
  })
  return watcher
}

if (process.argv[1] && path.resolve(process.argv[1]) === path.join(root, 'scripts/build.ts')) {
  await (process.argv.includes('--changes') ? buildChanges() : buildAll())
}
