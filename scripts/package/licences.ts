import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { root } from '../root'

const FILE = 'LICENSES.packages.txt'

interface LockedPackage {
  version: string
  license?: string
  dev?: boolean
  devOptional?: boolean
  link?: boolean
}

async function licenceText([place, { version, license }]: [string, LockedPackage]): Promise<string> {
  const folder = path.join(root, place)
  const names = (await readdir(folder)).filter((name) => /^(licen[cs]e|copying|notice)/i.test(name))
  const texts = await Promise.all(names.map((name) => readFile(path.join(folder, name), 'utf8')))
  const title = `${place.split('node_modules/').at(-1)} ${version}${license ? ` (${license})` : ''}`
  return [title, ...texts.map((text) => text.trim())].join('\n\n')
}

/** The build drops the notices in the sources, but most licences ask that they come with every copy. */
export async function writeLicences(folder: string) {
  const lock = JSON.parse(await readFile(path.join(root, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, LockedPackage>
  }
  const shipped = Object.entries(lock.packages).filter(
    ([place, { dev, devOptional, link }]) =>
      place.startsWith('node_modules/') && !dev && !devOptional && !link,
  )
  const texts = await Promise.all(shipped.map(licenceText))
  await mkdir(folder, { recursive: true })
  await writeFile(path.join(folder, FILE), `${texts.join(`\n\n${'-'.repeat(80)}\n\n`)}\n`)
}

/** Where that file goes: beside the shell's own. */
export const licencesEntry = (folder: string) => ({ from: path.join(folder, FILE), to: FILE })
