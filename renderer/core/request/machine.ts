/** A plain copy that the bridge accepts: it refuses reactive records. */
export const cloneJson = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T

/** For what the machine should do but nobody waits for. */
export function inBackground(run: () => unknown): void {
  void (async () => run())().catch(() => {})
}
