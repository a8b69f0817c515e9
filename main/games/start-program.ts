import type { ChildProcess, SpawnOptions } from 'node:child_process'
import path from 'node:path'

export type Spawn = (file: string, args: string[], options: SpawnOptions) => ChildProcess

/** Starts a game that goes on without the client; rejects when it doesn't start. */
export function startProgram(program: string, platform: NodeJS.Platform, spawn: Spawn): Promise<void> {
  const isBundle = platform === 'darwin' && program.endsWith('.app')
  const [file, args] = isBundle ? ['/usr/bin/open', ['-a', program]] : [program, []]
  return new Promise((resolve, reject) => {
    // Many games look for their files in the folder that they are started in.
    const cwd = path.dirname(program)
    const child = spawn(file, args, { cwd, detached: true, stdio: 'ignore' })
    child.unref()
    child.on('error', reject)
    // For a bundle the child is only the messenger, which knows at its end whether the game came up.
    if (isBundle) child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`open: ${code}`))))
    else child.on('spawn', resolve)
  })
}
