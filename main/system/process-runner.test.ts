/*
 * Runs Node.js itself with tiny scripts and checks what `runProcess` resolves with after a normal
 * end, a failure, a limit or an abort. The second test shares one signal between several runs and
 * counts the listeners that they leave on it.
 */
import { getEventListeners } from 'node:events'
import { expect, test } from 'vitest'
import { runProcess, type RunOptions } from './process-runner'

// The first script ends only because `runProcess` closes its input. The null byte in the last one
// makes `execFile` throw instead of calling back, which covers the `catch` branch.
test.each<[string, string, Partial<RunOptions>, object]>([
  [
    'reads its input first',
    `process.stdin.resume().on('end', () => console.log('好'))`,
    {},
    { error: null, stdout: '好\n' },
  ],
  [
    'fails and says why',
    `console.error('no'); process.exitCode = 3`,
    {},
    { error: { code: 3 }, stderr: 'no\n' },
  ],
  [
    'writes in an old code page',
    `process.stdout.write(Buffer.from([0xc4, 0xe3]))`,
    { encoding: 'latin1' },
    { stdout: '\xc4\xe3' },
  ],
  ['never ends', 'setTimeout(() => {}, 60_000)', { timeout: 10 }, { error: { killed: true } }],
  [
    'says too much',
    `setInterval(() => console.log('y'.repeat(200)))`,
    { maxBuffer: 100 },
    { error: { code: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER' } },
  ],
  ['is refused before it starts', '\0', {}, { error: { code: 'ERR_INVALID_ARG_VALUE' } }],
])('a program that %s', async (_case, script, options, outcome) => {
  // The row's options come last, so "never ends" is killed after 10 ms, not after 60 s.
  const result = await runProcess(process.execPath, ['-e', script], { timeout: 60_000, ...options })
  expect(result).toMatchObject(outcome)
})

test('a signal ends the program, and hears no more of it afterwards', async () => {
  const ending = new AbortController()
  const options = { timeout: 60_000, signal: ending.signal }
  const listeners = () => getEventListeners(ending.signal, 'abort').length
  await runProcess(process.execPath, ['-e', ''], options)
  await expect(runProcess('no-such-program', [], options)).resolves.toMatchObject({
    error: { code: 'ENOENT' },
  })
  // Both a normal end and a failed start must remove the listener, or a long-lived signal would
  // gather one for each run.
  expect(listeners()).toBe(0)

  const endless = runProcess(process.execPath, ['-e', 'setTimeout(() => {}, 60_000)'], options)
  expect(listeners()).toBe(1)
  ending.abort()
  await expect(endless).resolves.toMatchObject({ error: { code: 'ABORT_ERR' } })
  await expect(runProcess(process.execPath, [], options)).resolves.toMatchObject({
    error: { code: 'ABORT_ERR' },
  })
})
