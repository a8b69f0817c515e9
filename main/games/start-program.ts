import type { ChildProcess, SpawnOptions } from 'node:child_process'
import path from 'node:path'
import type { Shell } from 'electron'

export type Spawn = (file: string, args: string[], options: SpawnOptions) => ChildProcess

interface Machine {
  platform: NodeJS.Platform
  spawn: Spawn
  shell: Pick<Shell, 'openPath'>
}

function spawnDetached(program: string, { platform, spawn }: Machine): Promise<void> {
  const isBundle = platform === 'darwin' && program.endsWith('.app')
  const [file, args] = isBundle ? ['/usr/bin/open', ['-a', program]] : [program, []]
  return new Promise((resolve, reject) => {
    // Many games look for their files in the folder that they are started in.
    const cwd = path.dirname(program)
    const child = spawn(file, args, { cwd, detached: true, stdio: 'ignore' })
    child.unref()
    child.on('error', reject)
    // For a bundle the child is the system's `open`. Its exit code tells whether the game has started.
    if (isBundle) child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`open: ${code}`))))
    else child.on('spawn', resolve)
  })
}

/** Starts a game, which keeps running when the client quits. Rejects if the game doesn't start. */
export async function startProgram(program: string, machine: Machine): Promise<void> {
  try {
    await spawnDetached(program, machine)
  } catch (error) {
    // Only programs may be passed to `openPath`: it would open any other file with the application for its type.
    const isWindowsProgram = machine.platform === 'win32' && /\.exe$/i.test(program)
    if (!isWindowsProgram || (error as NodeJS.ErrnoException).code !== 'EACCES') throw error
    // The game needs administrator rights, which only the system's shell can ask the user for. `openPath` takes a path
    // and no command line, and also starts the program in its own folder.
    const failure = await machine.shell.openPath(program)
    if (failure) throw new Error(failure, { cause: error })
  }
}
