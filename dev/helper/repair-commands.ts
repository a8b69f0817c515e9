import { spawn, type ChildProcess } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { root } from '../../scripts/root'

type Params = Record<string, unknown>

export const repairCommandScript = path.join(root, 'dev/helper/repair-command.mjs')

const CHUNK = 65_536
const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'
const newToken = () => Array.from({ length: 26 }, () => ALPHABET[randomInt(32)]).join('')

/** Runs repair commands in the service itself. Each id runs once, and a prepared command only after its approval. */
export function createRepairCommands(directory: string) {
  const prepared = new Map<string, Params>()
  const running = new Map<string, ChildProcess>()

  const folderOf = ({ session_id, id }: Params) => path.join(directory, String(session_id), String(id))

  function start(request: Params) {
    const folder = folderOf(request)
    if (running.has(folder)) throw new Error('这条命令已经执行过')
    mkdirSync(folder, { recursive: true })
    writeFileSync(path.join(folder, 'request.json'), JSON.stringify(request))
    const program = [repairCommandScript, path.dirname(folder), path.basename(folder)]
    running.set(folder, spawn(process.execPath, program, { stdio: ['pipe', 'ignore', 'inherit'] }))
  }

  function read(params: Params) {
    const folder = folderOf(params)
    if (!running.has(folder)) throw new Error('没有这条命令')
    const bytesOf = (stream: string) => readFileSync(path.join(folder, stream))
    let state: Params
    try {
      state = JSON.parse(readFileSync(path.join(folder, 'state.json'), 'utf8'))
    } catch {
      return { data: '', next_offset: params.offset, state: { state: 'running' } }
    }
    const [stdout, stderr] = [bytesOf('stdout'), bytesOf('stderr')]
    const offset = Number(params.offset)
    const data = (params.stream === 'stderr' ? stderr : stdout).subarray(offset, offset + CHUNK)
    return {
      data: data.toString('base64'),
      next_offset: offset + data.length,
      state: { ...state, stdout_size: stdout.length, stderr_size: stderr.length },
    }
  }

  return {
    methods: {
      RepairCommandPrepare(request: Params) {
        const token = newToken()
        prepared.set(token, request)
        return { token }
      },
      RepairCommandStart: start,
      RepairCommandRead: read,
      RepairCommandCancel(params: Params) {
        const folder = folderOf(params)
        for (const [token, request] of prepared) if (folderOf(request) === folder) prepared.delete(token)
        running.get(folder)?.stdin?.end()
      },
    },
    /** Does what `repair-command-approve` of the helper program does once the user has accepted the system's prompt. */
    approve(token: string) {
      const request = prepared.get(token)
      if (!request) throw new Error('没有等待批准的命令')
      prepared.delete(token)
      start(request)
    },
    async stop() {
      const ended = [...running.values()]
        .filter(({ exitCode, signalCode }) => exitCode === null && signalCode === null)
        .map((child) => new Promise((resolve) => child.once('exit', resolve)))
      for (const child of running.values()) child.stdin?.end()
      await Promise.all(ended)
    },
  }
}

export type RepairCommands = ReturnType<typeof createRepairCommands>
