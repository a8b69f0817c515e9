import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { root } from './root'

const sources = [
  'bridge',
  'main',
  'packages',
  'renderer',
  'scripts/build.ts',
  'package-lock.json',
  'package.json',
  'tsconfig.json',
  'vite.config.ts',
]
const stamp = path.join(root, 'out/sources.sha256')

function filesOf(place: string): string[] {
  if (!statSync(path.join(root, place)).isDirectory()) return [place]
  return readdirSync(path.join(root, place), { withFileTypes: true })
    .filter(({ name }) => name !== 'node_modules' && !/\.(test|fixture)\./.test(name))
    .flatMap((entry) => (entry.isDirectory() ? filesOf(`${place}/${entry.name}`) : `${place}/${entry.name}`))
    .sort()
}

/** Returns all files from which the client is built, except the installed packages. */
export const sourceFiles = () => sources.flatMap(filesOf)

/**
 * Returns one hash of the contents of these files, within a twentieth of a second. File times wouldn't show that a file
 * was deleted, or that a file was copied here with its old time.
 */
export function readSources() {
  const hash = createHash('sha256')
  for (const file of sourceFiles()) {
    const content = readFileSync(path.join(root, file))
    hash.update(`${file}\n${content.length}\n`).update(content)
  }
  return hash.digest('hex')
}

/** Whether `out/` contains a build of the present sources. */
export const isBuilt = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === readSources()

export const noteBuild = (built: string) => writeFileSync(stamp, built)
export const forgetBuild = () => rmSync(stamp, { force: true })
