const LIMIT_MS = 30_000

/**
 * Calls `end` when `heard` hasn't been called for 30 s. Used for transfers, which may take as long as they need: a
 * limit for the whole transfer would make every download fail on a slow line.
 */
export function watchForSilence(end: (error: Error) => void) {
  const timer = setTimeout(() => end(new Error('网络长时间没有响应')), LIMIT_MS).unref()
  return {
    heard: () => void timer.refresh(),
    stop: () => clearTimeout(timer),
  }
}
