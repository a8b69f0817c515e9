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
  /** Returns the other members of the network that this config belongs to. Default: nobody. */
  peers?: (config: Record<string, unknown>) => SimulatedPeer[]
  /** The version that the helper reports. */
  build?: string
  /** The clock by which the core connects and its traffic grows, in ms. Default: the machine's. */
  now?: () => number
}

export type DevHelper = Awaited<ReturnType<typeof startHelper>>

/** Starts a helper service for developers and tests, without privileges or a network. `script` controls its answers. */
export async function startHelper(options: HelperOptions = {}) {
  const { peers = () => [], build = 'dev', now = Date.now } = options
  // The path of a socket must be short, so this folder can't be in the project.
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
      /** The answer to the next handshakes. Tests can change its version, system or methods. */
      hello,
      isCoreRunning: core.isRunning,
      crashCore: core.crash,
      dropConnections: service.dropConnections,
      /** Runs a prepared command, as if the user had accepted the system's prompt for it. */
      approveCommand: commands.approve,
    }),
    async stop() {
      await service.stop()
      await commands.stop()
      // Programs that a command has started may keep its output files open for a moment, so the removal is retried.
      await rm(folder, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}
