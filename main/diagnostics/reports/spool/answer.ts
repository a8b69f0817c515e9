import { randomUUID } from 'node:crypto'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { postDiagnosticReport } from '../../post-report'
import { createBatch, readBatchReport, type FeedbackBatch, type FeedbackSpoolFile } from './spool-file'

const MINUTE = 60_000
const HOUR = 3_600_000
const MAX_RETRY_MS = 15 * MINUTE

type Answer = Awaited<ReturnType<typeof postDiagnosticReport>>

function waitAfter({ status, headers }: Answer, attempts: number): number {
  if (status !== 429) return Math.min(MINUTE * 2 ** (attempts - 1), MAX_RETRY_MS)
  const asked = Number(headers.get('retry-after')) * 1000
  return asked > 0 ? Math.min(asked, HOUR) : HOUR
}

/** Returns a batch with the same report under a new id. */
async function renewBatch(batch: FeedbackBatch): Promise<FeedbackBatch> {
  const id = randomUUID()
  const report = { ...(await readBatchReport(batch)), report_id: id }
  return createBatch(id, batch.entry_ids, await promisify(gzip)(JSON.stringify(report)), Date.now())
}

/** Removes the batch if the platform has confirmed its report. Otherwise it is sent again, after ever longer pauses. */
export async function applyAnswer(file: FeedbackSpoolFile, batch: FeedbackBatch, answer: Answer) {
  const { status, reply } = answer
  file.last_status = status
  batch.attempts++
  file.next_at = Date.now() + waitAfter(answer, batch.attempts)
  const { id, error } = Object(reply)
  if ((status === 200 || status === 201) && id === batch.id) {
    file.entries = file.entries.filter((entry) => !batch.entry_ids.includes(entry.id))
    delete file.batch
  }
  // The platform doesn't accept a report with this id any more, so the report gets a new id.
  if (status === 409 && Object(error).code === 'diagnostic_upload_expired')
    file.batch = await renewBatch(batch)
}
