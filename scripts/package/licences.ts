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

interface Licensed {
  title: string
  license?: string
  text: string
}

async function readLicence([place, { version, license }]: [string, LockedPackage]): Promise<Licensed> {
  const folder = path.join(root, place)
  const names = (await readdir(folder)).filter((name) => /^(licen[cs]e|copying|notice)/i.test(name))
  const texts = await Promise.all(names.map((name) => readFile(path.join(folder, name), 'utf8')))
  const title = `${place.split('node_modules/').at(-1)} ${version}${license ? ` (${license})` : ''}`
  return { title, license, text: texts.map((text) => text.trim()).join('\n\n') }
}

/**
 * For a package that names its licence but ships no text. Returns the conditions as another package under the same
 * licence ships them, or else a link to the licence.
 */
function conditions(license: string | undefined, others: Licensed[]): string {
  const [text] = others.flatMap((other) =>
    other.license === license ? (/^Permission (?:is hereby granted|to use)[^]+/m.exec(other.text) ?? []) : [],
  )
  // "(Apache-2.0 AND BSD-3-Clause)" names two licences, and each gets its own link.
  const pages = license?.replaceAll(/[\w.]+-[\w.-]+/g, 'https://spdx.org/licenses/$&')
  return `Copyright (c) the package's authors\n\n${text ?? pages}`
}

/** Collects the licences of all packages in one file. The build removes them, but most must come with every copy. */
export async function writeLicences(folder: string) {
  const lock = JSON.parse(await readFile(path.join(root, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, LockedPackage>
  }
  const shipped = Object.entries(lock.packages).filter(
    ([place, { dev, devOptional, link }]) =>
      place.startsWith('node_modules/') && !dev && !devOptional && !link,
  )
  const packages = await Promise.all(shipped.map(readLicence))
  const texts = packages.map(
    ({ title, license, text }) => `${title}\n\n${text || conditions(license, packages)}`,
  )
  // The avatars use shapes of Fluent Emoji, whose licence must come with every copy.
  texts.push(await readFile(path.join(root, 'packages/api/avatars/LICENSE.md'), 'utf8'))
  await mkdir(folder, { recursive: true })
  await writeFile(path.join(folder, FILE), `${texts.join(`\n\n${'-'.repeat(80)}\n\n`)}\n`)
}

/** The place of this file in the package: beside the shell's own licence. */
export const licencesEntry = (folder: string) => ({ from: path.join(folder, FILE), to: FILE })
