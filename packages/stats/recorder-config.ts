export interface RecorderConfig {
  replayEnabled: boolean
  heatmapEnabled: boolean
  sampleRate: number
  heatmapSampleRate: number
  masksText: boolean
  maxDuration: number
  blockSelector: string
}

const numberOr = (value: unknown, fallback: number) => (typeof value === 'number' ? value : fallback)

/** Reads the collector's settings for the recorder. Returns null if nothing should be recorded. */
export function readRecorderConfig(reply: unknown): RecorderConfig | null {
  if (typeof reply !== 'object' || reply === null) return null
  const config = reply as Record<string, unknown>
  if (config.enabled !== true) return null
  return {
    replayEnabled: config.replayEnabled === true,
    heatmapEnabled: config.heatmapEnabled === true,
    sampleRate: numberOr(config.sampleRate, 0.15),
    heatmapSampleRate: numberOr(config.heatmapSampleRate, 0.15),
    masksText: config.maskLevel === 'strict',
    maxDuration: numberOr(config.maxDuration, 300_000),
    blockSelector: typeof config.blockSelector === 'string' ? config.blockSelector : '',
  }
}

/** Decides at random whether this run is recorded. `rate` is the share of runs that are recorded, from 0 to 1. */
export const isSampled = (rate: number) => rate >= 1 || (rate > 0 && Math.random() <= rate)
