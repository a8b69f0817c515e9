/*
 * Collects usage events, session recordings and error reports in memory, so that the code holding
 * the returned object can inspect them.
 */
import { randomUUID } from 'node:crypto'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'

/**
 * The limit applies to each list separately.
 */
const KEPT = 500

interface RecorderConfig {
  enabled: boolean
  replayEnabled?: boolean
  heatmapEnabled?: boolean
  sampleRate?: number
  heatmapSampleRate?: number
  maskLevel?: string
  maxDuration?: number
  blockSelector?: string
}

/**
 * Changes the list in place and drops the oldest entry beyond the limit. The returned arrays are
 * these same lists, so replacing one here would leave holders with stale data.
 */
function keep<T>(list: T[], entry: T) {
  list.push(entry)
  if (list.length > KEPT) list.shift()
}

/** The collectors of usage statistics and of error reports. */
export function createTelemetry(site: Routes) {
  const events: Record<string, unknown>[] = []
  const recordings: Record<string, unknown>[] = []
  const errors: Record<string, unknown>[] = []
  let recorder: RecorderConfig = { enabled: false }

  site.open('POST /stats/api/send', ({ body }) => {
    keep(events, body)
    return { cache: randomUUID() }
  })

  // Reads the variable on each request, so a config given to `setRecorder` takes effect with the
  // next one.
  site.open('GET /stats/api/websites/{id}/recorder', () => recorder)

  site.open('POST /stats/api/record', (call) => {
    // The token is what the send route returns as `cache`. Only its presence is checked.
    if (!call.header('x-umami-cache')) refuse(400, 'cache_missing', 'no cache token')
    keep(recordings, call.body)
    return {}
  })

  /** An envelope has three lines of JSON: its header, the item's header and the event itself. */
  site.open('POST /api/{project}/envelope/', ({ bytes }) => {
    // Skips the first two lines. With fewer than three lines, the report is an empty object.
    const [, , event = '{}'] = bytes.toString('utf8').split('\n')
    const report = JSON.parse(event) as Record<string, unknown>
    keep(errors, report)
    return { id: report.event_id }
  })

  return {
    events,
    recordings,
    errors,
    setRecorder: (config: RecorderConfig) => void (recorder = config),
  }
}

export type Telemetry = ReturnType<typeof createTelemetry>
