import { expect, test } from 'vitest'
import { runProcess, type RunOptions } from './process-runner'

test.each<[string, string, Partial<RunOptions>, object]>([
  ['reads its input first', 'cat; echo 好', {}, { error: null, stdout: '好\n' }],
  ['fails and says why', 'echo no >&2; exit 3', {}, { error: { code: 3 }, stderr: 'no\n' }],
  ['never ends', 'exec sleep 60', { timeout: 10 }, { error: { killed: true } }],
  ['says too much', 'exec yes', { maxBuffer: 100 }, { error: { code: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER' } }],
  ['is refused before it starts', '\0', {}, { error: { code: 'ERR_INVALID_ARG_VALUE' } }],
])('a program that %s', async (_case, script, options, outcome) => {
  await expect(runProcess('/bin/sh', ['-c', script], { timeout: 60_000, ...options })).resolves.toMatchObject(
    outcome,
  )
})
