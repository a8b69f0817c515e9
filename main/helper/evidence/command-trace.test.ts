import { appendFile, mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProcessRunner, RunResult } from '../../system/process-runner'
import { createCommandTraces } from './command-trace'

// Makes `lstat` return a longer volume number (`dev`) than `stat` on an open file, as it may on Windows.
vi.mock(import('node:fs/promises'), async (original) => {
  const fs = await original()
  async function lstat(file: string) {
    const stat = await fs.lstat(file, { bigint: true })
    return Object.assign(stat, { dev: stat.dev + (1n << 40n) })
  }
  return { ...fs, lstat: lstat as typeof fs.lstat }
})

const ATTEMPT = '8f1c7a90-0000-4000-8000-00000000abcd'
const options = { timeout: 1000 }
let data: string
let folder: string

beforeEach(async () => {
  data = await mkdtemp(path.join(tmpdir(), 'vsl-trace-'))
  folder = path.join(data, 'Vostrala/HelperCommands')
})
afterEach(() => rm(data, { recursive: true, force: true }))

const finish = (result: Partial<RunResult> = {}) =>
  vi.fn<ProcessRunner>(async (_file, _args, { onSpawn }) => {
    onSpawn?.(77)
    return { error: null, stdout: '', stderr: '', ...result }
  })

async function readTrace(name: string) {
  const text = await readFile(path.join(folder, name), 'utf8')
  return text
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
}

test('writes down a run from before it starts to its end', async () => {
  const traces = createCommandTraces('win32', { LOCALAPPDATA: data, PATH: '/bin' })
  traces.setTraceAttemptSource(() => ATTEMPT)
  const run = finish({ error: { message: 'secret', code: 5 } })
  await traces.spawnTracedHelperCommand('version', run, 'helper.exe', ['version'], options)
  const [name] = await readdir(folder)
  const id = name!.replace('.jsonl', '')
  expect(run.mock.calls[0]![2].env).toEqual({
    LOCALAPPDATA: data,
    PATH: '/bin',
    VSL_DESKTOP_HELPER_TRACE: id,
  })
  const common = { command: 'version', operation_id: id, attempt_id: ATTEMPT, parent_pid: process.pid }
  expect(await readTrace(name!)).toEqual([
    { at: expect.any(String), phase: 'launch', ...common },
    { at: expect.any(String), phase: 'spawned', pid: 77, ...common },
    { at: expect.any(String), phase: 'finished', pid: 77, result: 'failed', error_code: 5, ...common },
  ])
})

test('gives back what was written down, and no line that somebody added', async () => {
  const traces = createCommandTraces('win32', { LOCALAPPDATA: data })
  const { signal } = new AbortController()
  await expect(traces.readHelperCommandTraces(signal)).resolves.toMatchObject({ status: 'unavailable' })
  const native = (name: string, more: object) =>
    `${JSON.stringify({ operation_id: name.slice(0, -6), at: '2026-05-01T10:00:00.123456789Z', phase: 'native', command: 'version', pid: 77, stage: 'command', result: 'starting', ...more })}\n`
  const answer: ProcessRunner = async () => {
    const [name] = await readdir(folder)
    const strangers = [{ command: 'format' }, { stage: 'C:/Users' }, { operation_id: 'x' }, { pid: -1 }]
    const lines = [
      'no JSON\n',
      native(name!, { more: 'secret' }),
      ...strangers.map((more) => native(name!, more)),
    ]
    await appendFile(path.join(folder, name!), lines.join(''))
    return { error: null, stdout: '', stderr: '' }
  }
  await traces.spawnTracedHelperCommand('version', answer, 'helper.exe', ['version'], options)
  await writeFile(path.join(folder, `9999999999999-${ATTEMPT}.jsonl`), ' '.repeat(8193))
  const { commands } = (await traces.readHelperCommandTraces(signal))!
  expect(commands).toMatchObject([
    [{ phase: 'launch' }, { phase: 'native', stage: 'command' }, { phase: 'finished', result: 'ok' }],
  ])
  expect(JSON.stringify(commands)).not.toContain('secret')
  await expect(createCommandTraces('darwin', {}).readHelperCommandTraces(signal)).resolves.toBeNull()
})

test('what was written while the clock was ahead hides no later run', async () => {
  await mkdir(folder, { recursive: true })
  for (let count = 0; count < 32; count++)
    await writeFile(path.join(folder, `${Date.now() + 1e9 + count}-${ATTEMPT}.jsonl`), '')
  const traces = createCommandTraces('win32', { LOCALAPPDATA: data })
  await traces.spawnTracedHelperCommand('version', finish(), 'helper.exe', ['version'], options)
  const { signal } = new AbortController()
  expect((await traces.readHelperCommandTraces(signal))?.commands).toHaveLength(1)
})

test('keeps the newest files, and writes through no link', async () => {
  const traces = createCommandTraces('win32', { LOCALAPPDATA: data })
  const repair = finish()
  await mkdir(folder, { recursive: true })
  const old = Array.from({ length: 100 }, (_, day) => `${1e12 + day}-${ATTEMPT}.jsonl`)
  for (const name of old) await writeFile(path.join(folder, name), '')
  await traces.spawnTracedHelperCommand('repair', repair, 'helper.exe', ['repair'], options)
  expect(repair.mock.calls[0]![2].env).toBeUndefined()
  expect(await readdir(folder)).toEqual([...old.slice(5), expect.any(String)])

  const victim = path.join(data, 'victim')
  await writeFile(victim, '')
  const known = await readdir(folder)
  const swap: ProcessRunner = async () => {
    const trace = (await readdir(folder)).find((name) => !known.includes(name))!
    await rm(path.join(folder, trace))
    await symlink(victim, path.join(folder, trace))
    return { error: null, stdout: '', stderr: '' }
  }
  await traces.spawnTracedHelperCommand('repair', swap, 'helper.exe', ['repair'], options)
  expect(await readFile(victim, 'utf8')).toBe('')
})
