/*
 * Checks which frame each form of stack line gives, for both the `at name (file)` style and the
 * `name@file` style. The table feeds single lines to `parseStackFrames`. The tests after it cover
 * the order of frames in a whole stack and the time taken by a long line that only resembles one.
 */
import { expect, test } from 'vitest'
import { parseStackFrames } from './stack'

const page = 'https://app.example/assets/index.js'
/**
 * The brackets in `(x86)` are part of the path and must not be taken for those around a location.
 */
const installed = 'file:///C:/Program%20Files%20(x86)/Vostrala/resources/app.asar/out/main/main.js'
/**
 * A missing line or column is left out of the expected frame.
 */
const frame = (filename: string, name: string, lineno?: number, colno?: number, in_app = true) => ({
  filename,
  function: name,
  ...(lineno && { lineno }),
  ...(colno && { colno }),
  in_app,
})

test.each([
  ['named function', `    at open (${page}:10:5)`, frame(page, 'open', 10, 5)],
  ['no function', `    at ${page}:10:5`, frame(page, '?', 10, 5)],
  ['async without a name', `    at async ${page}:10:5`, frame(page, '?', 10, 5)],
  ['alias', `    at Room.join [as go] (${page}:10:5)`, frame(page, 'Room.join [as go]', 10, 5)],
  [
    'native',
    '    at Array.map (<anonymous>)',
    frame('<anonymous>', 'Array.map', undefined, undefined, false),
  ],
  ['eval', `    at run (eval at load (${page}:10:5), <anonymous>:1:2)`, frame(page, 'run', 10, 5)],
  [
    'installed package',
    '    at f (/app/node_modules/x/y.js:1:2)',
    frame('/app/node_modules/x/y.js', 'f', 1, 2, false),
  ],
  ['runtime module', '    at emit (node:events:1:2)', frame('node:events', 'emit', 1, 2, false)],
  [
    'browser extension',
    '    at f (chrome-extension://abc/x.js:1:2)',
    frame('chrome-extension://abc/x.js', 'f', 1, 2, false),
  ],
  [
    'path with blanks',
    '    at f (file:///C:/My Games/a.js:1:2)',
    frame('file:///C:/My Games/a.js', 'f', 1, 2),
  ],
  ['async in a folder with brackets', `    at async ${installed}:1:2`, frame(installed, '?', 1, 2)],
  ['named in a folder with brackets', `    at async f (${installed}:1:2)`, frame(installed, 'async f', 1, 2)],
  ['other engine', `open@${page}:10:5`, frame(page, 'open', 10, 5)],
  ['other engine, eval', `@${page} line 7 > eval line 2 > eval:1:3`, frame(page, 'eval', 7)],
  ['wrapped', `(error: open@${page}:10:5)`, frame(page, 'open', 10, 5)],
])('%s', (_case, line, expected) => {
  // Comparing with a list of one also fails if a line gives a second frame.
  expect(parseStackFrames(line)).toEqual([expected])
})

test('the throwing frame comes last; headers and message lines give none', () => {
  // The message contains a slash and a colon, as a file position does, yet must give no frame. The
  // engine writes the innermost call first, so the result is in reverse order.
  const stack = `TypeError: a/b: failed\nmore words\n    at inner (${page}:1:1)\n    at outer (${page}:2:2)`
  expect(parseStackFrames(stack).map((item) => item.function)).toEqual(['outer', 'inner'])
})

test('a message of one endless line costs no time', () => {
  const start = performance.now()
  // The text repeats brackets, `@` and slashes 50,000 times, about 350,000 characters. A pattern
  // that tried again from each of them would need time that grows with the square of the length.
  expect(parseStackFrames(`x(/${'(a)@b/'.repeat(50_000)} `)).toEqual([])
  expect(performance.now() - start).toBeLessThan(10_000)
})
