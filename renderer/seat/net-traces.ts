import type { NetTraceEvent } from '@vostrala/api/records/net'
import type { OverlayJoinReport, OverlayTrace } from '../../bridge'
import { reportRoomNet, reportRoomNetEvents } from '../core/api/room-network'
import { accountSignal, onAccountReset, useAccount } from '../core/data'

/** The limit for each room. When there are more traces, the oldest are dropped. */
const MOST_WAITING = 200
const BATCH_SIZE = 50
const FLUSH_MS = 2000
const RETRY_MS = 30_000

const waiting = new Map<string, NetTraceEvent[]>()
let timer: ReturnType<typeof setTimeout> | undefined
let flushing: Promise<void> | undefined

onAccountReset(() => {
  waiting.clear()
  clearTimeout(timer)
  timer = flushing = undefined
})

function armFlush(delayMs: number): void {
  timer ??= setTimeout(() => {
    timer = undefined
    void flushNetTrace()
  }, delayMs)
}

export function enqueueNetTrace({ roomId, kind, at, data }: OverlayTrace): void {
  // A sign-out also stops the network. The traces of this stop are dropped, because no account is left to send them.
  if (!useAccount().currentUser) return
  waiting.set(roomId, [...(waiting.get(roomId) ?? []), { kind, at, data }].slice(-MOST_WAITING))
  armFlush(FLUSH_MS)
}

async function sendRoom(roomId: string, account: AbortSignal): Promise<void> {
  while (!account.aborted && waiting.has(roomId)) {
    const batch = waiting.get(roomId)!.slice(0, BATCH_SIZE)
    await reportRoomNetEvents(Number(roomId), batch)
    // The batch can't be removed by position, because the limit may have dropped some of its traces meanwhile.
    const rest = waiting.get(roomId)?.filter((event) => !batch.includes(event))
    if (rest?.length) waiting.set(roomId, rest)
    else waiting.delete(roomId)
  }
}

async function sendAll(): Promise<void> {
  const account = accountSignal()
  let failed = false
  for (const roomId of Array.from(waiting.keys()))
    await sendRoom(roomId, account).catch(() => (failed = true))
  if (!account.aborted && waiting.size > 0) armFlush(failed ? RETRY_MS : FLUSH_MS)
}

/** Sends the waiting traces. Never throws: if the server refuses some, they are sent again later. */
export function flushNetTrace(): Promise<void> {
  if (flushing) return flushing
  const flush = sendAll().finally(() => {
    if (flushing === flush) flushing = undefined
  })
  return (flushing = flush)
}

/** Reports to the server how an entry into the network has ended. If the request fails, the report is lost. */
export function reportJoin(report: OverlayJoinReport): void {
  reportRoomNet(Number(report.roomId), {
    kind: 'join',
    provider: report.provider,
    outcome: report.outcome,
    rung: report.rung,
    rung_name: report.rungName,
    elapsed_ms: report.elapsedMs,
    error_class: report.errorClass,
    diagnostics: report.diagnostics,
  }).catch(() => {})
}
