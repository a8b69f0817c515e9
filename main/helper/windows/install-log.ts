import { open } from 'node:fs/promises'
import { isRepairStage, type RepairProgressEvent } from '../../../bridge/records/repair'
import { isRecord, isText } from '../../ipc/read'

type Sink = (event: RepairProgressEvent) => void

const TAIL = 1_048_576
const INTERVAL = 250
const LINE = /(service_install_stage|service_operation) (\{.*\})\r?$/

function readLine(
  line: string,
  operationId: string,
): { kind: string; entry: Record<string, unknown> } | null {
  const match = LINE.exec(line)
  if (!match) return null
  try {
    const entry: unknown = JSON.parse(match[2]!)
    const isOurs = isRecord(entry) && entry.operation_id === operationId && entry.source === 'repair'
    return isOurs ? { kind: match[1]!, entry } : null
  } catch {
    return null
  }
}

const readTime = (at: unknown) =>
  isText(at) && at.length <= 40 && !Number.isNaN(Date.parse(at)) ? { at: new Date(at).toISOString() } : {}

/** Reads the log of the helper's installer, and reports the steps of this repair as the user sees them. */
export function parseInstallLogProgress(text: string, operationId: string, sink: Sink) {
  for (const line of text.split('\n')) {
    const found = readLine(line, operationId)
    if (!found) continue
    const { phase, stage, ok, elapsed_ms: elapsed, error_code: code } = found.entry
    const common = { operationId, ...readTime(found.entry.at) }
    if (found.kind === 'service_operation') {
      // The installer is running, so the user has allowed it. Until `started`, it may wait for another installer.
      if (phase === 'requested') {
        sink({ ...common, stage: 'elevation', state: 'succeeded' })
        sink({ ...common, stage: 'lifecycle_lock', state: 'running' })
      } else if (phase === 'started') sink({ ...common, stage: 'lifecycle_lock', state: 'succeeded' })
      continue
    }
    const isFinished = phase === 'finished' && typeof ok === 'boolean'
    if (!isRepairStage(stage) || (phase !== 'started' && !isFinished)) continue
    sink({
      ...common,
      stage,
      state: phase === 'started' ? 'running' : ok ? 'succeeded' : 'failed',
      ...(typeof elapsed === 'number' && elapsed >= 0 && elapsed <= 600_000 && { elapsedMs: elapsed }),
      ...(Number.isSafeInteger(code) && Number(code) >= 0 && { errorCode: Number(code) }),
    })
  }
}

/** Reads the end of the log, but only whole lines: the last one may still be written. */
async function readTail(file: string): Promise<string> {
  const handle = await open(file, 'r')
  try {
    const { size } = await handle.stat()
    const length = Math.min(size, TAIL)
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, size - length)
    const text = buffer.toString('utf8', 0, bytesRead)
    return text.slice(0, text.lastIndexOf('\n') + 1)
  } finally {
    await handle.close()
  }
}

/** Reports new steps in the log until the returned function is called. That function reads the log once more. */
export function watchInstallLog(file: string, operationId: string, sink: Sink): () => Promise<void> {
  const forwarded = new Map<string, string>()
  let reading: Promise<void> | null = null

  async function read() {
    const latest = new Map<string, RepairProgressEvent>()
    parseInstallLogProgress(await readTail(file), operationId, (event) => latest.set(event.stage, event))
    for (const [stage, event] of latest) {
      const text = JSON.stringify(event)
      if (forwarded.get(stage) === text) continue
      forwarded.set(stage, text)
      sink(event)
    }
  }

  const poll = () =>
    (reading ??= read()
      .catch(() => {})
      .finally(() => {
        reading = null
      }))

  const timer = setInterval(poll, INTERVAL)
  return async () => {
    clearInterval(timer)
    await reading
    await poll()
  }
}
