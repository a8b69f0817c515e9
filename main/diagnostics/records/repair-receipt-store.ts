import path from 'node:path'
import type { RepairOrigin, RepairProgressEvent, RepairResult } from '../../../bridge'
import type { AccountStoreDeps } from '../context'
import { createFlushable, createOperationQueue } from '../operation-queue'
import { isPausedUntil } from '../paused-until'
import { postDiagnosticReport } from '../post-report'
import { reportOwner } from '../report-owner'
import type { AccountScope } from '../shapes'
import { openAccountFolder, type AccountFolder } from './account-folder'
import { createRepairEvidence, type EvidenceSources } from './repair-evidence'
import {
  addStep,
  createReceipt,
  finishRecord,
  freezeReceipt,
  readReceipt,
  type RepairReceipt,
  type RepairRecord,
} from './repair-receipt'

const MAX_BYTES = 262_144
const MAX_RECEIPTS = 32
const MAX_LISTED = 256
const MAX_IN_SNAPSHOT = 8
const RETENTION_MS = 604_800_000
const UPLOAD_LIMIT_MS = 20_000
const LONGEST_DELAY = 3_600_000
/** The pauses after the first, the second, the third and every later attempt. */
const RETRY_DELAYS = [60_000, 300_000, 900_000, LONGEST_DELAY]
const TOO_MANY_REQUESTS = 429

interface Deps extends AccountStoreDeps, EvidenceSources {
  /** The edition of the client whose service is repaired. */
  variant: string
}

/** Adds the progress and the result of a running repair to its receipt. */
interface RepairReceiptHandle {
  progress(event: RepairProgressEvent): void
  finish(result: RepairResult): void
}

/** If the receipts couldn't be read, this has only the status and sometimes the reason. */
export interface RepairReceiptSnapshot {
  status: 'present' | 'unavailable'
  reason?: 'account_changed'
  retention_ms?: number
  max_records?: number
  receipts?: (RepairRecord & {
    delivery: { attempts: number; status: 'uploaded' | 'pending'; report_id?: string }
  })[]
}

export type RepairReceiptStore = ReturnType<typeof createRepairReceiptStore>

const stores = createFlushable()
export const flushRepairReceipts = stores.flush

const NO_RECEIPT: RepairReceiptHandle = { progress: () => {}, finish: () => {} }

async function openFolder(directory: string): Promise<AccountFolder> {
  await openAccountFolder(directory, 'unsafe repair account cache')
  return openAccountFolder(path.join(directory, 'repair-reports'), 'unsafe repair report directory')
}

/**
 * Saves a receipt of every repair of the helper service, and sends a report of it to the platform. If the client ends
 * before the repair does, the report is sent after the next start.
 */
export function createRepairReceiptStore(deps: Deps) {
  const { scope, scopeExists } = deps
  const evidence = createRepairEvidence(deps)
  const queue = createOperationQueue()
  /** The ids of the repairs that are running in this process, or whose evidence is still being collected. */
  const active = new Set<string>()
  let isSending = false
  stores.add(queue)

  /** Must only be called inside `queue.run`, because two simultaneous writes would replace each other's file. */
  async function write({ directory, key }: AccountScope, file: RepairReceipt) {
    const text = JSON.stringify(file)
    if (Buffer.byteLength(text) > MAX_BYTES) throw new Error('repair receipt exceeds limit')
    // The account may have been removed meanwhile. Writing would create its folder again.
    if (scopeExists(key)) await (await openFolder(directory)).write(`${file.receipt.id}.json`, text)
  }

  const save = (account: AccountScope, file: RepairReceipt) => queue.run(() => write(account, file))

  /** Returns the receipts, the oldest first. Removes those that are too old or too many, but no other files. */
  const list = ({ directory, key }: AccountScope) =>
    queue.run(async (): Promise<RepairReceipt[]> => {
      if (!scopeExists(key)) return []
      const folder = await openFolder(directory)
      const remove = ({ receipt }: RepairReceipt) => folder.remove(`${receipt.id}.json`)
      const names = (await folder.names()).filter((name) => /^[0-9a-f-]{36}\.json$/.test(name))
      const receipts: RepairReceipt[] = []
      for (const name of names.toSorted().slice(0, MAX_LISTED)) {
        const text = await folder.read(name, MAX_BYTES).catch(() => null)
        const file = text === null ? null : readReceipt(text, path.basename(name, '.json'))
        if (!file) continue
        const isFresh = Date.now() - Date.parse(file.receipt.started_at) <= RETENTION_MS
        if (isFresh) receipts.push(file)
        else await remove(file)
      }
      receipts.sort((a, b) => Date.parse(a.receipt.started_at) - Date.parse(b.receipt.started_at))
      while (receipts.length > MAX_RECEIPTS) {
        const idle = receipts.filter(({ receipt }) => !active.has(receipt.id))
        const surplus = idle.find(({ delivery }) => delivery.report_id) ?? idle[0]
        if (!surplus) break
        await remove(surplus)
        receipts.splice(receipts.indexOf(surplus), 1)
      }
      return receipts
    })

  async function complete(account: AccountScope, file: RepairReceipt) {
    const { receipt } = file
    await save(account, file).catch(() => {})
    const [after, native, log] = await Promise.all([
      evidence.serviceSnapshot(),
      evidence.nativeEvidence(receipt.operation_id),
      evidence.launchdLog(receipt.started_at),
    ])
    Object.assign(receipt, { service_after: after, native_evidence: native, launchd_log: log })
    await freezeReceipt(file, deps.context().secrets())
    await save(account, file)
  }

  /** Completes a receipt if the client has ended before the repair, or before it could examine the service again. */
  async function completeLate(file: RepairReceipt) {
    const { receipt } = file
    if (receipt.outcome === 'running') {
      receipt.outcome = 'interrupted'
      receipt.finished_at = new Date().toISOString()
      receipt.completion_observation = 'after_client_restart'
    }
    if (!file.payload_base64 && !receipt.service_after) {
      receipt.completion_observation = 'after_client_restart'
      receipt.service_after = await evidence.serviceSnapshot()
      receipt.native_evidence = await evidence.nativeEvidence(receipt.operation_id)
    }
    await freezeReceipt(file, deps.context().secrets())
  }

  async function uploadNext() {
    const owner = reportOwner(deps)
    if (!owner) return
    const { account, session, isCurrent } = owner
    const receipts = await list(account)
    const isWaiting = ({ delivery }: RepairReceipt) => isPausedUntil(delivery.next_at, LONGEST_DELAY)
    const isRefused = receipts.some(
      (file) => file.delivery.last_status === TOO_MANY_REQUESTS && isWaiting(file),
    )
    const next = receipts.find(
      (file) => !active.has(file.receipt.id) && !file.delivery.report_id && !isWaiting(file),
    )
    if (!next || isRefused || !isCurrent()) return

    await completeLate(next)
    const { receipt, delivery } = next
    delivery.next_at = Date.now() + (RETRY_DELAYS[delivery.attempts] ?? LONGEST_DELAY)
    delivery.attempts++
    // The attempt is saved first. Otherwise a client that crashes while sending would send the report again and again.
    await save(account, next)
    if (!isCurrent()) return
    try {
      const bytes = Buffer.from(next.payload_base64!, 'base64')
      const { apiOrigin, fetch } = deps.context()
      const answer = await postDiagnosticReport(bytes, {
        apiOrigin,
        session,
        isCurrent,
        limitMs: UPLOAD_LIMIT_MS,
        fetch,
      })
      delivery.last_status = answer.status
      if (answer.status === TOO_MANY_REQUESTS) delivery.next_at = Date.now() + LONGEST_DELAY
      if (answer.ok && Object(answer.reply).id === receipt.id) {
        delivery.report_id = receipt.id
        delivery.uploaded_at = new Date().toISOString()
      }
    } finally {
      await save(account, next)
    }
  }

  /** Sends one receipt that is due. */
  async function resume(): Promise<void> {
    if (isSending) return
    isSending = true
    try {
      await uploadNext()
    } catch {
      // Reports that the platform hasn't confirmed are sent again later.
    } finally {
      isSending = false
    }
  }

  function handle(account: AccountScope, file: RepairReceipt): RepairReceiptHandle {
    const { receipt } = file
    let isFinished = false
    let isSaveWaiting = false

    /**
     * Saves the receipt. Does nothing if a save is already waiting, because it will include the newest steps. The save
     * waits in `queue`, so that the flush at quit waits for it too.
     */
    function checkpoint() {
      if (isSaveWaiting) return
      isSaveWaiting = true
      const saved = queue.run(() => {
        isSaveWaiting = false
        return write(account, file)
      })
      saved.catch(() => {})
    }

    return {
      progress(event) {
        if (!isFinished && addStep(receipt, event, Date.now())) checkpoint()
      },
      finish(result) {
        if (isFinished) return
        isFinished = true
        finishRecord(receipt, result, Date.now())
        void complete(account, file)
          .catch(() => {})
          .finally(() => {
            active.delete(receipt.id)
            void resume()
          })
      },
    }
  }

  return {
    /** Starts a receipt. The repair must wait for it, as the service is examined in its old state. Never rejects. */
    async begin(source: RepairOrigin): Promise<RepairReceiptHandle> {
      const account = scope()
      if (!account) return NO_RECEIPT
      try {
        const file = createReceipt(source, deps.variant, deps.context(), Date.now())
        file.receipt.service_before = await evidence.serviceSnapshot()
        active.add(file.receipt.id)
        void save(account, file)
          .then(() => list(account))
          .catch(() => {})
        return handle(account, file)
      } catch {
        return NO_RECEIPT
      }
    },

    async prune(directory: string, key: string): Promise<void> {
      await list({ directory, key }).catch(() => {})
    },

    resume,

    async snapshot(): Promise<RepairReceiptSnapshot> {
      const account = scope()
      const receipts = account && (await list(account).catch(() => null))
      if (!receipts) return { status: 'unavailable' }
      if (scope()?.key !== account.key) return { status: 'unavailable', reason: 'account_changed' }
      return {
        status: 'present',
        retention_ms: RETENTION_MS,
        max_records: MAX_RECEIPTS,
        receipts: receipts.slice(-MAX_IN_SNAPSHOT).map(({ receipt, delivery }) => ({
          ...receipt,
          delivery: {
            attempts: delivery.attempts,
            status: delivery.report_id ? 'uploaded' : 'pending',
            report_id: delivery.report_id,
          },
        })),
      }
    },
  }
}
