import { randomBytes } from 'node:crypto'
import { appendFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createSimulatedCore, type SimulatedPeer } from './core'
import { freshEndpoint } from './endpoint'
import { createMethods } from './methods'
import { createRepairCommands } from './repair-commands'
import { writePrograms } from './resources'
import { createHelperScript } from './script'
import { serveHelper } from './service'

export type { SimulatedPeer } from './core'

export interface HelperOptions {
  /** Who is in the network of a lease with this config; nobody unless told. */
  peers?: (config: Record<string, unknown>) => SimulatedPeer[]
  /** The version that the helper claims. */
  build?: string
  /** The time in which the core connects and its traffic grows; the machine's unless told. */
  now?: () => number
}

export type DevHelper = Awaited<ReturnType<typeof startHelper>>

/** A helper service for developers and tests: no privileges, no network, every answer under control. */
export async function startHelper(options: HelperOptions = {}) {
  const { peers = () => [], build = 'dev', now = Date.now } = options
  // A socket's path has to stay short, so this can't lie in the project.
  const folder = await mkdtemp(path.join(tmpdir(), 'vsl-helper-'))
  const endpoint = freshEndpoint(folder)
  const token = randomBytes(16).toString('hex')
  const resources = path.join(folder, 'resources')
  const helperLog = path.join(folder, 'helper.log')
  const log = (line: string) =>
    appendFileSync(path.join(folder, 'netcore.log'), `${new Date().toISOString()} ${line}\n`)

  const script = createHelperScript()
  const core = createSimulatedCore({ script, peers, log, now })
  const commands = createRepairCommands(path.join(folder, 'commands'))
  const methods = createMethods({ build, core, repairCommands: commands.methods, script })
  await writePrograms(resources, build)
  appendFileSync(helperLog, `${new Date().toISOString()} helper ${build} listens\n`)
  const hello = {
    version: 1,
    build,
    platform: process.platform as string,
    methods: ['Hello', ...Object.keys(methods)],
  }
  const service = await serveHelper({ endpoint, token, hello, methods, script })

  return {
    /** With these in its environment, a client in its development profile uses this helper. */
    env: {
      VSL_DEV_HELPER_ENDPOINT: endpoint,
      VSL_DEV_HELPER_TOKEN: token,
      VSL_DEV_HELPER_LOG_PATH: helperLog,
      VSL_DEV_RESOURCE_DIR: resources,
    } as Record<string, string>,
    script: Object.assign(script, {
      /** What the next connection hears: another version, another system, fewer methods. */
      hello,
      isCoreRunning: core.isRunning,
      crashCore: core.crash,
      dropConnections: service.dropConnections,
      /** The user accepts the system's prompt for a prepared command. */
      approveCommand: commands.approve,
    }),
    async stop() {
      await service.stop()
      await commands.stop()
      // What a command has started may hold its output open a moment longer.
      await rm(folder, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}
