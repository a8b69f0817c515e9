import { appendFile, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { parseInstallLogProgress, watchInstallLog } from './install-log'

// These tests use real sockets and files, which are slow on a busy machine.
const PATIENCE = 30_000
vi.setConfig({ testTimeout: PATIENCE })

const line = (tag: string, entry: object) =>
  `2026-03-01 10:00:00 ${tag} ${JSON.stringify({ operation_id: 'mine', source: 'repair', ...entry })}\r\n`

test.each([
  ['the user agreed', line('service_operation', { phase: 'requested' }), ['elevation', 'lifecycle_lock']],
  [
    'a stage began',
    line('service_install_stage', { phase: 'started', stage: 'start_service' }),
    ['start_service'],
  ],
  ['an unknown stage', line('service_install_stage', { phase: 'started', stage: 'install_path' }), []],
  ['no outcome', line('service_install_stage', { phase: 'finished', stage: 'start_service' }), []],
  ["somebody else's repair", line('service_operation', { phase: 'requested', operation_id: 'other' }), []],
  ['an installation', line('service_operation', { phase: 'requested', source: 'setup' }), []],
  ['half a line', 'service_operation {"operation_id":"mine"', []],
])('reads from the log: %s', (_case, text, stages) => {
  const seen: string[] = []
  parseInstallLogProgress(text, 'mine', ({ stage }) => seen.push(stage))
  expect(seen).toEqual(stages)
})

test('passes each change on once, the last one too', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vsl-log-'))
  const file = path.join(folder, 'install.log')
  const sink = vi.fn()
  const stage = 'start_service'
  const begin = (name: string) => line('service_install_stage', { phase: 'started', stage: name })
  await writeFile(file, begin('connect_scm') + begin(stage))
  const stop = watchInstallLog(file, 'mine', sink)
  await vi.waitFor(() => expect(sink).toHaveBeenCalledTimes(2), PATIENCE)
  const end = {
    phase: 'finished',
    ok: false,
    error_code: 1053,
    elapsed_ms: 30_000,
    at: '2026-03-01T10:00:00Z',
  }
  await appendFile(file, line('service_install_stage', { stage, ...end }))
  await stop()
  expect(sink.mock.calls.flat()).toEqual([
    { operationId: 'mine', stage: 'connect_scm', state: 'running' },
    { operationId: 'mine', stage, state: 'running' },
    {
      operationId: 'mine',
      stage,
      state: 'failed',
      errorCode: 1053,
      elapsedMs: 30_000,
      at: '2026-03-01T10:00:00.000Z',
    },
  ])
  await rm(folder, { recursive: true })
})
