import type { Fields } from '../context'

/** Gives what stops it. */
export function startRuntimeSampler(
  _sink: (sample: Fields) => void,
  _metrics: () => Electron.ProcessMetric[],
): () => void {
  return () => {}
}
