/*
 * Collects the ends of log files within a byte budget per source and merges them with the export
 * that the helper gives. readLogTails walks from a source's current file to its older ones through
 * readTail and turns file errors into statuses and warnings. mergeHelperLogs asks the helper
 * first, decides which of its two main logs are lacking, and reads those from the disk together
 * with the install and crash logs that have a path. A helper that doesn't answer is no error here,
 * as the disk then stands in for it.
 */
import path from 'node:path'
import { isRecord, isText } from '../../ipc/read'
import { errorCodeOf } from '../../system/error-code'
import { openRegularFile, readBytes, UnsafeFileError } from '../../system/regular-file'
import type { HelperLogPaths } from './helper-logs'

export type LogSource = keyof HelperLogPaths

type FileStatus = 'present' | 'missing' | 'permission_denied' | 'read_failed' | 'unsafe_file' | 'file_changed'

interface LogTails {
  /**
   * Several entries may share a source; its current file then comes before the older ones.
   */
  logs: { source: LogSource; file: string; text: string; truncated: boolean }[]
  /** `<source>:<status>` */
  warnings: string[]
  /**
   * Lists the files that were tried, failures included. Files beyond the budget don't appear.
   */
  files: { source: LogSource; file: string; status: FileStatus; truncated?: boolean }[]
}

/** How many bytes of each source are read, counted from its end, and how many older files the source may have. */
const SOURCES: [LogSource, { budget: number; rotations: number }][] = [
  ['helper', { budget: 262_144, rotations: 5 }],
  ['netcore', { budget: 262_144, rotations: 5 }],
  ['install', { budget: 262_144, rotations: 5 }],
  ['install_state', { budget: 16_384, rotations: 0 }],
  ['helper_crash', { budget: 65_536, rotations: 2 }],
]

/**
 * If the helper's export carries one of these as `<source>:<damage>`, its copy of that log isn't
 * relied on and the disk is tried.
 */
const DAMAGES = ['flush_failed', 'read_failed', 'unreadable', 'logs_unavailable']

/**
 * `length` counts the bytes read, including a dropped partial line, so the caller's budget limits
 * the reading and not just the returned text.
 */
export async function readTail(file: string, budget: number) {
  const { handle, size } = await openRegularFile(file)
  try {
    const wanted = Math.min(size, budget)
    const bytes = await readBytes(handle, size - wanted, wanted)
    const text = bytes.toString('utf8')
    const isCut = wanted < size
    // A cut usually falls inside a line, perhaps inside a UTF-8 character, so the text starts
    // after the first newline. Without a newline, indexOf gives -1, the sum is 0, and the whole
    // piece is dropped.
    const firstLine = isCut ? text.indexOf('\n') + 1 || text.length : 0
    return {
      text: text.slice(firstLine),
      truncated: isCut || bytes.length < wanted,
      length: bytes.length,
    }
  } finally {
    await handle.close()
  }
}

function failureOf(error: unknown): FileStatus {
  if (error instanceof UnsafeFileError) return error.status
  const code = errorCodeOf(error)
  if (code === 'ENOENT') return 'missing'
  return code === 'EACCES' || code === 'EPERM' ? 'permission_denied' : 'read_failed'
}

/** The newest lines of each source. Rejects only when the signal aborts. */
export async function readLogTails(
  paths: HelperLogPaths,
  wanted: readonly LogSource[],
  signal: AbortSignal,
): Promise<LogTails> {
  const tails: LogTails = { logs: [], warnings: [], files: [] }
  const warnings = new Set<string>()
  for (const [source, { budget, rotations }] of SOURCES) {
    // A source that has no path on this platform is skipped without a warning.
    const newest = wanted.includes(source) && paths[source]
    if (!newest) continue
    let left = budget
    let isRead = false
    // The files of a source share one budget: after 100,000 bytes of the current log, 162,144
    // remain for the older ones. A missing or unreadable file doesn't end the loop, so a gap in
    // the numbering is passed over.
    for (let rotation = 0; rotation <= rotations && left > 0; rotation++) {
      // This stands outside the try block; inside it, an abort would be recorded as a failed read
      // and the loop would go on.
      signal.throwIfAborted()
      const location = rotation === 0 ? newest : `${newest}.${rotation}`
      const file = path.basename(location)
      try {
        const { text, truncated, length } = await readTail(location, left)
        left -= length
        isRead = true
        tails.logs.push({ source, file, text, truncated })
        tails.files.push({ source, file, status: 'present', truncated })
      } catch (error) {
        const status = failureOf(error)
        tails.files.push({ source, file, status })
        // A missing file is normal for older logs, so it gets no warning of its own. If no file of
        // the source can be read, `logs_unavailable` follows below.
        if (status !== 'missing') warnings.add(`${source}:${status}`)
      }
    }
    if (!isRead) warnings.add(`${source}:logs_unavailable`)
    if (left === 0) warnings.add(`${source}:log_limit_reached`)
  }
  return { ...tails, warnings: [...warnings] }
}

type HelperExport = Record<string, unknown>

/**
 * Anything but an array counts as empty, so a malformed export can't make the merge throw.
 */
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/**
 * A rejected call leaves its message and a warning in the base, while an answer that isn't a
 * record leaves an empty base. Both count as not reached.
 */
async function askHelper(ask: (signal: AbortSignal) => Promise<unknown>, signal: AbortSignal) {
  try {
    const answer = await ask(signal)
    return isRecord(answer) ? { isReached: true, base: answer } : { isReached: false, base: {} }
  } catch (error) {
    const message = (error instanceof Error && error.message) || 'helper 日志采集失败'
    return {
      isReached: false,
      base: { warnings: ['helper:collection_failed'], connection_error: message },
    }
  }
}

/** Returns the helper's own log export. Missing logs are read from the disk. Rejects only when the signal aborts. */
export async function mergeHelperLogs(
  ask: (signal: AbortSignal) => Promise<unknown>,
  paths: HelperLogPaths,
  signal: AbortSignal,
): Promise<HelperExport> {
  const { isReached, base }: { isReached: boolean; base: HelperExport } = await askHelper(ask, signal)
  // askHelper also catches the error of an aborted call. This check turns it back into a rejection
  // before the disk is read.
  signal.throwIfAborted()
  const exported = list(base.logs).filter(isRecord)
  const warnings = list(base.warnings)
  // A log is lacking if it is absent, has no text, or was reported as damaged by the helper
  // itself.
  const isLacking = (source: LogSource) =>
    !exported.some((log) => log.source === source && isText(log.text) && log.text !== '') ||
    DAMAGES.some((damage) => warnings.includes(`${source}:${damage}`))

  const fallback = (['helper', 'netcore'] as const).filter(isLacking)
  const local = [
    ...fallback,
    ...(['install', 'install_state', 'helper_crash'] as const).filter((source) => paths[source]),
  ]
  // With both logs intact and no install or crash paths, the helper's answer is returned
  // unchanged.
  if (local.length === 0) return base
  const tails = await readLogTails(paths, local, signal)
  return {
    ...base,
    // If the disk gives nothing, the helper's logs are kept: the user may not have the right to read the files.
    logs: [
      ...exported.filter(({ source }) => !tails.logs.some((log) => log.source === source)),
      ...tails.logs,
    ],
    ...(fallback.length > 0 && { log_collection: { helper: isReached, file_fallback: fallback } }),
    log_files: tails.files,
    warnings: [...new Set([...warnings, ...tails.warnings])],
  }
}
