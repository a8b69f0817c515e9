import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { root } from './root'

const planted: [file: string, code: string, complaint: string | null][] = [
  ['renderer/rooms/down.ts', "export * from '../seat'", null],
  ['renderer/rooms/lobby/own.ts', "export * from '../down'", null],
  ['main/ipc/shared.ts', "export * from '../../bridge'", null],
  ['renderer/ui/static.ts', "import '../rooms/lobby/own'", 'rooms/ is above ui/'],
  ['renderer/ui/Up.vue', `<script setup lang="ts">\nimport '../chat'\n</script>`, 'chat/ is above ui/'],
  ['renderer/core/lazy.ts', "void import('../app/App.vue')", 'app/ is above core/'],
  ['main/helper/type.ts', "export type { A } from '../overlay'", 'overlay/ is above helper/'],
  ['renderer/chat/beside.ts', "export * from '../membership'", 'on the same floor'],
  ['renderer/shop/new.ts', 'export const price = 1', 'renderer/shop is on no floor'],
]

let complaints: { filename: string; message: string }[]

// Runs the project's own linter and configuration in a folder that contains only the files in `planted`.
beforeAll(() => {
  const tree = mkdtempSync(path.join(os.tmpdir(), 'floors-'))
  for (const file of ['.oxlintrc.json', 'scripts/floors.mjs'])
    cpSync(path.join(root, file), path.join(tree, file))
  for (const [file, code] of planted) {
    mkdirSync(path.dirname(path.join(tree, file)), { recursive: true })
    writeFileSync(path.join(tree, file), code)
  }
  const linter = path.join(root, 'node_modules/oxlint/bin/oxlint')
  const { stdout } = spawnSync(process.execPath, [linter, '--format=json'], { cwd: tree, encoding: 'utf8' })
  complaints = JSON.parse(stdout).diagnostics
  return () => rmSync(tree, { recursive: true })
}, 60_000)

test.each(planted)('%s holding %j', (file, _code, complaint) => {
  const told = complaints.filter(({ filename }) => filename === file).map(({ message }) => message)
  expect(told).toEqual(complaint ? [expect.stringContaining(complaint)] : [])
})
