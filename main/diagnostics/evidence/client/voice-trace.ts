import { constants } from 'node:fs'
import { open } from 'node:fs/promises'
import path from 'node:path'
import { isText } from '../../../ipc/read'

const MAX_RECORDS = 10_000
const MAX_ENTRIES = 32
const MAX_KEY = 64
const MAX_TEXT = 500
/** The error codes of `open` for a link, a folder, a pipe or another user's file. */
const NOT_OURS = new Set(['ELOOP', 'EISDIR', 'ENXIO', 'EOPNOTSUPP', 'EACCES'])

function traceLine(record: Record<string, unknown>, now: Date, pid: number): string {
  const line: Record<string, unknown> = { receivedAt: now.toISOString(), pid }
  for (const [key, value] of Object.entries(record).slice(0, MAX_ENTRIES)) {
    if (isText(value)) line[key.slice(0, MAX_KEY)] = value.slice(0, MAX_TEXT)
    else if (value === null || typeof value === 'boolean' || Number.isFinite(value))
      line[key.slice(0, MAX_KEY)] = value
  }
  return `${JSON.stringify(line)}\n`
}

interface Deps {
  folder: string
  /** Whether other users can write to the folder. Their links and files must not be written to. */
  isShared: boolean
  pid: number
}

/** Writes the log of the voice layer, with one JSON record per line. */
export function createVoiceTrace({ folder, isShared, pid }: Deps) {
  const file = path.join(folder, 'vostrala-voice-trace.jsonl')
  const { O_APPEND, O_CREAT, O_WRONLY, O_NOFOLLOW, O_NONBLOCK } = constants
  const flags = O_APPEND | O_CREAT | O_WRONLY | (isShared ? O_NOFOLLOW | O_NONBLOCK : 0)
  let taken = 0
  let stopped = false
  let chain = Promise.resolve()
  const waiting: string[] = []

  async function append(lines: string[]) {
    if (stopped) return
    const handle = await open(file, flags, 0o600)
    try {
      const stat = await handle.stat()
      if (isShared && (!stat.isFile() || stat.uid !== process.getuid?.())) {
        throw Object.assign(new Error(`${file} is no file of this user`), { code: 'EACCES' })
      }
      await handle.writeFile(lines.join(''))
    } finally {
      await handle.close()
    }
  }

  function write(record: Record<string, unknown>) {
    waiting.push(traceLine(record, new Date(), pid))
    // All waiting lines are written together, because opening the file takes long, especially on Windows.
    if (waiting.length > 1) return
    chain = chain
      .then(() => append(waiting.splice(0)))
      .catch((error: NodeJS.ErrnoException) => {
        // Stops for good if something else is in the file's place. Tries again after other errors, such as a full disk.
        if (isShared && NOT_OURS.has(error.code ?? '')) stopped = true
        console.warn('[client] 语音诊断日志写入失败', error)
      })
  }

  return {
    start: () => write({ event: 'logger.started', at: new Date().toISOString(), pid }),
    record(value: Record<string, unknown>) {
      if (taken >= MAX_RECORDS) return
      taken += 1
      write(value)
    },
    settled: () => chain,
  }
}
