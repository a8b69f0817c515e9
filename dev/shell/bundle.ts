import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { root } from '../../scripts/root'

const source = import.meta.dirname
const builds = path.join(root, '.dev/shell')

let built: Promise<string> | undefined

/** Returns the folder of the built stand-in. Builds it first if its source has changed, which takes about 0.1 s. */
export function shellBuild(): Promise<string> {
  built ??= build()
  return built
}

async function build() {
  const folder = path.join(builds, await fingerprint())
  if (existsSync(folder)) return folder
  // Several test files may build at the same time. Each builds in its own folder. The first to finish renames it.
  const own = `${folder}-${process.pid}`
  const { rolldown } = await import('rolldown')
  const write = async (input: Record<string, string>, output: { format: 'esm' | 'iife'; name?: string }) => {
    const bundle = await rolldown({
      input,
      platform: output.format === 'esm' ? 'node' : 'browser',
      external: output.format === 'esm' ? ['electron', 'rolldown'] : [],
    })
    const extension = output.format === 'esm' ? 'mjs' : 'js'
    await bundle.write({
      dir: own,
      ...output,
      entryFileNames: `[name].${extension}`,
      chunkFileNames: `[name].${extension}`,
    })
    await bundle.close()
  }
  await mkdir(own, { recursive: true })
  const file = (name: string) => path.join(source, name)
  await Promise.all([
    write(
      { start: file('start.ts'), electron: file('electron.ts'), resolve: file('resolve.ts') },
      { format: 'esm' },
    ),
    write({ bridge: file('page/bridge.ts') }, { format: 'iife', name: 'vostralaShell' }),
    write({ page: file('page/page.ts') }, { format: 'iife' }),
  ])
  await rename(own, folder).catch(() => rm(own, { recursive: true, force: true }))
  await removeOldBuilds()
  return folder
}

async function fingerprint() {
  const files = (await readdir(source, { recursive: true }))
    .filter((name) => name.endsWith('.ts') && !name.includes('.test.'))
    .sort()
  const hash = createHash('sha256')
  for (const text of await Promise.all(files.map((name) => readFile(path.join(source, name)))))
    hash.update(text)
  return hash.digest('hex').slice(0, 16)
}

/** Removes builds older than a day. Newer ones stay, because a running client may still load files from them. */
async function removeOldBuilds() {
  for (const name of await readdir(builds)) {
    const folder = path.join(builds, name)
    const { mtimeMs } = await stat(folder).catch(() => ({ mtimeMs: Infinity }))
    if (Date.now() - mtimeMs > 86_400_000) await rm(folder, { recursive: true, force: true })
  }
}
