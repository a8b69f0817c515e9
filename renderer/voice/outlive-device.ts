const PAUSE_MS = 2000

/**
 * Restarts an audio context after its sound device has failed. When headphones are unplugged or the system's sound has
 * a problem, the browser stops every context and never restarts it. This even concerns a context that plays nothing:
 * the processing of a microphone gets its clock from the speakers.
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
      // If the context ran for a part of the pause and then failed again, it needs another restart.
      if (context.currentTime > before && failures === failuresBefore) break
      // A failed start blocks all later ones until `suspend` cancels it. This is needed even if nobody is speaking now.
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
