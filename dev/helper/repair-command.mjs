// `vostrala-helper repair-command <session folder> <job id>`: runs the job's command once. Plain JavaScript, because
// the client starts it as a program.
import { spawn, spawnSync } from 'node:child_process'
import { openSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'

const SHELLS = {
  sh: ['/bin/sh', '-c'],
  bash: ['bash', '-c'],
  zsh: ['zsh', '-c'],
  cmd: ['cmd.exe', '/d', '/s', '/c'],
  powershell: ['powershell.exe', '-NoProfile', '-NonInteractive', '-Command'],
}
const isWindows = process.platform === 'win32'

const folder = path.join(...process.argv.slice(-2))
const request = JSON.parse(readFileSync(path.join(folder, 'request.json'), 'utf8'))
const shell = SHELLS[request.shell || (isWindows ? 'cmd' : 'sh')]
if (!shell) {
  console.error(`不支持的 shell：${request.shell}`)
  process.exit(2)
}

function tell(state) {
  const file = path.join(folder, 'state.json')
  writeFileSync(`${file}.new`, JSON.stringify(state))
  for (let tries = 40; ; tries--) {
    try {
      return renameSync(`${file}.new`, file)
    } catch (error) {
      // Windows refuses to replace the file while the client reads it, so the loop tries again.
      if (tries === 0) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 25)
    }
  }
}

const output = (name) => openSync(path.join(folder, name), 'w', 0o600)
const [program, ...options] = shell
// With `/s`, cmd.exe always removes the outermost quotes, so the command gets a pair that can be removed.
const command = shell === SHELLS.cmd ? `"${request.command}"` : request.command
const child = spawn(program, [...options, command], {
  cwd: request.cwd || undefined,
  stdio: ['ignore', output('stdout'), output('stderr')],
  // The command gets its own process group, so that everything that it has started can be ended with it.
  detached: !isWindows,
  windowsHide: true,
  windowsVerbatimArguments: shell === SHELLS.cmd,
})
tell({ state: 'running', pid: child.pid })

let ending
function end(state, error) {
  if (ending) return
  ending = { state, error }
  try {
    if (!isWindows) process.kill(-child.pid, 'SIGKILL')
    else if (spawnSync('taskkill', ['/t', '/f', '/pid', child.pid]).status !== 0) child.kill()
  } catch {
    // The command had already ended.
  }
}
// The input ends when the parent process cancels the command, or is gone.
process.stdin.on('end', () => end('cancelled')).resume()
if (request.timeout_ms) setTimeout(end, request.timeout_ms, 'failed', '命令执行超时')

child.on('error', (error) => {
  tell({ state: 'failed', error: error.message })
  process.exit()
})
child.on('exit', (code) => {
  tell({ state: code === 0 ? 'succeeded' : 'failed', ...ending, exit_code: code })
  process.exit()
})
