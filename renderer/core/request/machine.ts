/** A plain copy that the bridge accepts: it refuses reactive records. */
export const cloneJson = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T

/** For a call to the main process whose result and failure concern nobody. */
export function inBackground(run: () => unknown): void {
  void (async () => run())().catch(() => {})
}
