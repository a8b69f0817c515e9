const LIMIT_MS = 30_000

/**
 * For a transfer that may take as long as it needs: a limit for the whole would fail every download on a slow line.
 * `end` is called when `heard` has not been for half a minute.
 */
export function watchForSilence(end: (error: Error) => void) {
  const timer = setTimeout(() => end(new Error('网络长时间没有响应')), LIMIT_MS).unref()
  return {
    heard: () => void timer.refresh(),
    stop: () => clearTimeout(timer),
  }
}
