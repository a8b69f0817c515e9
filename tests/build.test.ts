import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { sourceFiles } from '../scripts/build-stamp'
import { root } from '../scripts/root'

test.each([
  ['out/main', 'main.js.map'],
  ['out/renderer/assets', /^main-.*\.js\.map$/],
])('debuggers find the sources of %s, and a change to any of them asks for a new build', (folder, name) => {
  const map = readdirSync(folder).find((file) => file.match(name))!
  const { sources } = JSON.parse(readFileSync(path.join(folder, map), 'utf8')) as { sources: string[] }
  const known = new Set(sourceFiles().map((file) => path.join(root, file)))
  const own = sources.filter((source) => /\.(ts|vue)$/.test(source) && !source.includes('node_modules'))
  expect(own.length).toBeGreaterThan(50)
  expect(own.filter((source) => !known.has(path.resolve(folder, source)))).toEqual([])
})
