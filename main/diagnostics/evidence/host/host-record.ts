/*
 * Builds one flat record of the machine, reading the values that may fail through `attempt`, so
 * that a failure costs one field and not the record.
 */
import os from 'node:os'

/**
 * An undefined result also becomes null, such as the model when `os.cpus()` is empty; 0 stays 0.
 */
function attempt<Value>(read: () => Value): Value | null {
  try {
    return read() ?? null
  } catch {
    return null
  }
}

/** Describes the machine as Node.js sees it. Values that can't be read are null. */
export const hostRecord = () => ({
  id: 'local',
  hostname: attempt(os.hostname),
  platform: process.platform,
  arch: process.arch,
  osRelease: attempt(os.release),
  osVersion: attempt(os.version),
  cpuModel: attempt(() => os.cpus()[0]?.model),
  cpuCount: attempt(() => os.cpus().length),
  totalMemory: attempt(os.totalmem),
  freeMemory: attempt(os.freemem),
  uptime: attempt(os.uptime),
  locale: attempt(() => Intl.DateTimeFormat().resolvedOptions().locale),
  timezone: attempt(() => Intl.DateTimeFormat().resolvedOptions().timeZone),
  execPath: process.execPath,
})
