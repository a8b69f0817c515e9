import childProcess from 'node:child_process'
import os from 'node:os'

interface Starting {
  _handle: { spawn(options: unknown): number }
}

/**
 * Windows' own programs are missing here. Asking the system for them would copy this whole process each time, which
 * Windows never does, and the client asks for some every few seconds.
 */
export function refuseWindowsPrograms() {
  const { prototype } = childProcess.ChildProcess as unknown as {
    prototype: { spawn(this: Starting, options: { file: string; stdio?: unknown }): unknown }
  }
  const { spawn } = prototype
  prototype.spawn = function (options) {
    if (!/^[a-z]:\\/i.test(options.file)) return spawn.call(this, options)
    this._handle.spawn = () => -os.constants.errno.ENOENT
    // Pipes to nobody would fail on their own.
    return spawn.call(this, { ...options, stdio: 'ignore' })
  }
}
