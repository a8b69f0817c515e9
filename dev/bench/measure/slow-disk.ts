import type { Client } from '../../../tests/client'

/**
 * Makes each `fsync` of the main process take `ms` longer, as on a busy hard disk. The returned function tells the
 * longest time for which the main process has been blocked since then, and how often it has called `fsync`.
 */
export async function slowDisk(client: Client, ms: number) {
  await client.evaluate(async (_electron, ms) => {
    const fs = process.getBuiltinModule('node:fs')
    const { fsyncSync, readFileSync } = fs
    const handle = await fs.promises.open(process.execPath)
    const files = Object.getPrototypeOf(handle) as typeof handle
    const { sync } = files
    await handle.close()

    const seen = { longestBlock: 0, writes: 0 }
    Object.assign(globalThis, { seen })
    fs.fsyncSync = (descriptor) => {
      seen.writes++
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
      fsyncSync(descriptor)
    }
    files.sync = async function () {
      seen.writes++
      await new Promise((resolve) => setTimeout(resolve, ms))
      return sync.call(this)
    }
    process.getBuiltinModule('node:module').syncBuiltinESMExports()

    // The time on the clock, without the time in which the thread could have run but other programs had the processor.
    const own = () =>
      performance.now() - Number(readFileSync('/proc/self/schedstat', 'utf8').split(' ')[1]) / 1e6
    let last = own()
    setInterval(() => {
      const now = own()
      seen.longestBlock = Math.max(seen.longestBlock, now - last)
      last = now
    }, 1)
  }, ms)
  return () =>
    client.evaluate(() => (globalThis as never as { seen: { longestBlock: number; writes: number } }).seen)
}
