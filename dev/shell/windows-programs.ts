import childProcess from 'node:child_process'
import os from 'node:os'

interface Starting {
  _handle: { spawn(options: unknown): number }
}

/**
 * Makes each start of Windows' own programs fail at once. They are missing here, but the system would notice that only
 * after it has copied this whole process, and the client starts some every few seconds.
 */
export function refuseWindowsPrograms() {
  const { prototype } = childProcess.ChildProcess as unknown as {
    prototype: { spawn(this: Starting, options: { file: string; stdio?: unknown }): unknown }
  }
  const { spawn } = prototype
  prototype.spawn = function (options) {
    if (!/^[a-z]:\\/i.test(options.file)) return spawn.call(this, options)
    this._handle.spawn = () => -os.constants.errno.ENOENT
    // The process will be missing, and pipes to it would cause errors of their own.
    return spawn.call(this, { ...options, stdio: 'ignore' })
  }
}
