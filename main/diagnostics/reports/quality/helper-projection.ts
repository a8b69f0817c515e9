/*
 * Cuts a helper snapshot down to what concerns one run of the net core. The snapshot is untyped,
 * so a list or record of the wrong type is emptied, marked unavailable or left out. One filter on
 * `attempt_id` serves the quality samples, the process lists and the core lifecycle, and it runs
 * before each of them is shortened to its newest items.
 */
import { isRecord } from '../../../ipc/read'
import type { Fields } from '../../shapes'

const MAX_QUALITY_SAMPLES = 16
const MAX_RESOURCE_SAMPLES = 8
const MAX_CORES = 8
const MAX_HEALTH = 4

const recordsOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.filter(isRecord) : [])
const pick = (record: Fields, ...names: string[]): Fields =>
  Object.fromEntries(names.map((name) => [name, record[name]]))

/** Returns the helper's data about one run of the net core, short enough for the spool. A null id means all runs. */
export function projectHelperSnapshot(snapshot: unknown, coreAttemptId: string | null): Fields {
  if (!isRecord(snapshot)) return { status: 'unavailable' }
  const isOfCore = ({ attempt_id: id }: Fields) => coreAttemptId === null || id === coreAttemptId
  const host = isRecord(snapshot.host) ? snapshot.host : {}

  const quality = isRecord(snapshot.quality_history) ? snapshot.quality_history : {}
  const samples = recordsOf(quality.samples).filter(isOfCore)
  // Of 40 samples with `routes` only at indexes 10 and 20, five remain (0, 10, 20, 38, 39), and
  // `projection_dropped` becomes 35.
  const telling = samples.filter(
    (sample, index) => index === 0 || index >= samples.length - 2 || Boolean(sample.routes),
  )
  // With more than 16 telling samples, the first one is lost too.
  const kept = telling.slice(-MAX_QUALITY_SAMPLES)

  const resources = host.process_resource_history
  // Helper processes stay whichever run is asked for. Samples left without processes go before the
  // newest eight are taken, so they use up no place.
  const resourceSamples = recordsOf(isRecord(resources) && resources.samples)
    .map((sample) => ({
      ...sample,
      processes: recordsOf(sample.processes).filter((each) => each.role === 'helper' || isOfCore(each)),
    }))
    .filter(({ processes }) => processes.length > 0)

  return {
    status: 'present',
    captured_at: snapshot.captured_at,
    helper: pick(host, 'pid', 'started_at'),
    quality_history: {
      ...pick(quality, 'status', 'scope', 'interval_ms', 'route_interval_ms', 'retention_ms', 'dropped'),
      samples: kept,
      projection_dropped: samples.length - kept.length,
      projection_limit: MAX_QUALITY_SAMPLES,
    },
    process_resource_history: isRecord(resources)
      ? { ...resources, samples: resourceSamples.slice(-MAX_RESOURCE_SAMPLES) }
      : { status: 'unavailable' },
    ...(Array.isArray(host.core_lifecycle) && {
      core_lifecycle: recordsOf(host.core_lifecycle).filter(isOfCore).slice(-MAX_CORES),
    }),
    ...(Array.isArray(host.sample_health) && { sample_health: host.sample_health.slice(-MAX_HEALTH) }),
    broadcast_relay: snapshot.broadcast_relay,
  }
}
