/** Returns a plain copy for the bridge, which refuses reactive objects. */
export const cloneJson = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T

/** Runs a call to the main process whose result and failure don't matter. */
export function inBackground(run: () => unknown): void {
  void (async () => run())().catch(() => {})
}
