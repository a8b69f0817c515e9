import type { StackFrame } from './records'

/** Longer lines are skipped. A stack contains the message, too, and the patterns below are slow for long lines. */
const longestLine = 1024

const errorHeader = /^\s*(?:Uncaught\s+(?:\(in promise\)\s*)?)?\w*Error: /

/** Returns the frames of a stack: the outermost caller first, the throwing frame last. */
export function parseStackFrames(stack: string | undefined): StackFrame[] {
  const frames: StackFrame[] = []
  for (const raw of (stack ?? '').split('\n')) {
    if (raw.length > longestLine) continue
    const line = raw.replace(/\(error: (.*)\)/, '$1')
    if (errorHeader.test(line)) continue
    const frame = parseChromeStackLine(line) ?? parseGeckoStackLine(line)
    if (frame) frames.push(frame)
  }
  return frames.reverse()
}

const position = /^(.*):(\d+):(\d+)$/
const chromeLine =
  /^at (?:(.+?\)(?: \[.+\])?|.*?) ?\()?(?:address at )?(?:async )?(.*?)(?::(\d+))?(?::(\d+))?\)?$/i

/** Reads a line of the form "at function (location)". */
function parseChromeStackLine(text: string): StackFrame | null {
  const line = text.trim()
  if (!line.startsWith('at ')) return null

  if (!/eval at |safari-extension|safari-web-extension/.test(line)) {
    const call = line.slice(3)
    const open = call.endsWith(')') ? call.indexOf(' (') : -1
    // In "at async file:///C:/a (x86)/b.js:1:2", `chromeLine` would take "async file:///C:/a" for a function name.
    const location = position.exec(open < 0 ? call.replace(/^async /, '') : call.slice(open + 2, -1))
    if (location && !location[0].startsWith('address at ')) {
      return buildFrame(location[1], open < 0 ? '' : call.slice(0, open), location[2], location[3])
    }
  }

  const bare = /^at (\S+):(\d+):(\d+)$/.exec(line)
  if (bare) return buildFrame(bare[1], '', bare[2], bare[3])

  const match = chromeLine.exec(line)
  if (!match) return null
  let [, name, file, lineno, colno] = match
  const evaluated = file?.startsWith('eval') ? /\((\S*):(\d+):(\d+)\)/.exec(file) : null
  if (evaluated) [, file, lineno, colno] = evaluated
  return buildFrame(...ofSafariExtension(file, name), lineno, colno)
}

const geckoLine =
  /^\s*(?:(.*?)(?:\((.*?)\))?@)?((?:[-a-z]+)?:\/.*?|\[native code\]|[^@]*(?:bundle|\d+\.js)|\/[\w\-. /=]+)(?::(\d+))?(?::(\d+))?\s*$/i

/** Reads a line of the form "function@location". */
function parseGeckoStackLine(line: string): StackFrame | null {
  if (!/[@/]|\[native code\]|bundle|\d+\.js/.test(line)) return null
  const match = geckoLine.exec(line)
  if (!match) return null
  let [, name, , file, lineno, colno] = match
  const evaluated = /^(\S+) line (\d+)(?: > eval line \d+)* > eval/.exec(file ?? '')
  if (evaluated) {
    ;[, file, lineno] = evaluated
    colno = undefined
    name ||= 'eval'
  }
  return buildFrame(...ofSafariExtension(file, name), lineno, colno)
}

function ofSafariExtension(file = '', name = ''): [file: string, name: string] {
  const scheme = /safari-(?:web-)?extension/.exec(name)?.[0]
  if (!scheme) return [file, name]
  return [`${scheme}:${file}`, name.includes('@') ? name.slice(0, name.indexOf('@')) : '?']
}

const foreignFile =
  /^(?:\?|<anonymous>|\[native code\])$|[\\/]node_modules[\\/]|^(?:node:|internal\/|electron\/|(?:chrome|moz|safari|safari-web)-extension:)/

function buildFrame(file = '', name = '', lineno?: string, colno?: string): StackFrame {
  const filename = file || '?'
  return {
    filename,
    function: name || '?',
    ...(lineno && { lineno: Number(lineno) }),
    ...(colno && { colno: Number(colno) }),
    in_app: !foreignFile.test(filename),
  }
}

/** Whether a frame names a file that someone can open. */
export const hasRealFile = (frame: StackFrame) =>
  !['?', '<anonymous>', '[native code]'].includes(frame.filename)
