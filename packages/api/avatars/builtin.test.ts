import { readdirSync } from 'node:fs'
import path from 'node:path'
import { build, type Rolldown } from 'vite'
import { expect, test } from 'vitest'
import { builtinAvatars } from './builtin'
import { avatarCatalogue } from './catalogue'

const slugs = avatarCatalogue.map(({ slug }) => slug)

test('every preset is offered in order with its own picture, and no picture is without a preset', () => {
  const files = slugs.map((slug) => `${slug}.webp`)
  expect(builtinAvatars.map(({ localUrl }) => /[^/]+\.webp/.exec(localUrl)?.[0])).toEqual(files)
  const shipped = readdirSync(import.meta.dirname).filter((file) => file.endsWith('.webp'))
  expect(shipped.toSorted()).toEqual(files.toSorted())
})

test('a script that shows avatars carries neither the pictures nor their names', async () => {
  const { output } = (await build({
    configFile: false,
    logLevel: 'silent',
    build: {
      write: false,
      rolldownOptions: {
        input: path.join(import.meta.dirname, '../avatar-source.ts'),
        preserveEntrySignatures: 'strict',
      },
    },
  })) as Rolldown.RolldownOutput
  expect(output.filter(({ fileName }) => fileName.endsWith('.webp'))).toHaveLength(slugs.length)
  expect(output[0].code).not.toMatch(/data:image|Turkish Van Cat/)
})
