const PAUSE_MS = 2000

/**
 * When headphones are unplugged or the system's sound stumbles, the browser stops every context on them, and starts none
 * again. Also one that plays nothing: a microphone's processing keeps time by the speakers.
 */
export function outliveDevice(context: AudioContext, isNeeded = () => true): void {
  let isReviving = false
  let failures = 0

  async function revive() {
    failures += 1
    if (isReviving) return
    isReviving = true
    for (;;) {
      const before = context.currentTime
      const failuresBefore = failures
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
      if (context.state === 'closed') break
      // It may have run for a part of the pause, and failed anew.
      if (context.currentTime > before && failures === failuresBefore) break
      // A start that came to nothing holds back every later one until it is taken back, however long nobody speaks.
      context
        .suspend()
        .then(() => (isNeeded() ? context.resume() : undefined))
        .catch(() => {})
      if (!isNeeded()) break
    }
    isReviving = false
  }

  context.addEventListener('error', () => void revive())
}
