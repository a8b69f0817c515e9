// `npm start`: the client with its local surroundings. `npm run dev` is the same with hot reload.
import path from 'node:path'
import { parseArgs } from 'node:util'
import { createServer } from 'vite'
import { buildChanges, watchShellSide } from '../scripts/build'
import { root } from '../scripts/root'
import { startHelper } from './helper'
import { platformHosts, startPlatform, type Platform } from './platform'
import { fetchBinary, installedBinary, launchBinary } from './shell/binary'
import { devCertificate } from './shell/certificate'
import { hasDisplay, launch, type LaunchOptions, type Shell } from './shell/launch'
import { takeLock } from './shell/lock'

const INSPECT_PORT = 9229

const usage = `npm start -- [options] [link] [-- switches for the client]
  --shell=real|stand-in    the desktop shell's binary, or Node.js with Chromium; the binary where there is one
  --headless               no windows on the screen
  --platform=win32|darwin  the client takes this machine for one of that system (stand-in only)
  --inspect                a debugger can attach to the main process, at 127.0.0.1:${INSPECT_PORT}
  --debug-port=<port>      where other programs can look into the pages
  --user-data-dir=<folder> where the client keeps its data; a folder in .dev when left out`

const { values: options, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    watch: { type: 'boolean', default: false },
    shell: { type: 'string' },
    platform: { type: 'string' },
    headless: { type: 'boolean', default: !hasDisplay() },
    inspect: { type: 'boolean', default: false },
    'debug-port': { type: 'string', default: '0' },
    'user-data-dir': { type: 'string' },
    help: { type: 'boolean', default: false },
  },
})

// `npm run dev` has a folder of its own, so that `npm start` can run at the same time.
const userData = path.resolve(
  options['user-data-dir'] ?? path.join(root, '.dev', options.watch ? 'user-data-dev' : 'user-data'),
)

function findBinary() {
  if (options.shell === 'stand-in' || options.headless || options.platform) return null
  return installedBinary() ?? fetchBinary()
}

/** Returns false while another `npm run dev` serves the pages of this folder's client. */
function claimPageServer() {
  const start = { args: positionals, directory: root, data: null }
  const release = takeLock(path.join(userData, 'PageServer'), start, () => {})
  if (release) process.once('exit', release)
  return release !== null
}

/** Serves the pages from their sources. Everything that the client requests from the platform has the same origin. */
async function servePages({ port }: Platform) {
  const platform = {
    target: `https://127.0.0.1:${port}`,
    headers: { host: platformHosts[0]! },
    // The platform's certificate is our own and can't be verified. The connection never leaves this machine.
    secure: false,
    ws: true,
  }
  const server = await createServer({
    configFile: path.join(root, 'vite.config.ts'),
    server: { host: '127.0.0.1', proxy: { '/api': platform, '/ws': platform, '/stats': platform } },
  })
  await server.listen()
  return { url: server.resolvedUrls!.local[0]!, stop: () => server.close() }
}

async function main() {
  if (options.help) return console.log(usage)
  if (options.platform && !['win32', 'darwin'].includes(options.platform))
    throw new Error('--platform is win32 or darwin')
  const binary = findBinary()
  if (options.shell === 'real' && !binary)
    throw new Error('The desktop shell is not there, or has no display to show on')
  if (!options.watch) await buildChanges()

  const platform = await startPlatform({
    tls: await devCertificate(platformHosts),
    log: (line) => console.log(line),
    lively: true,
  })
  const helper = await startHelper({ peers: platform.networkPeers })
  // If a second start served pages, too, the running client would switch to them and lose them when that start ends.
  const pages = options.watch && claimPageServer() ? await servePages(platform) : null
  console.log('\nDemo accounts (a code holds once the page has asked for it):')
  for (const { name, password, code, note } of platform.accounts) {
    console.log(`  ${name}  password ${password}${code && `  code ${code}`}  ${note}`)
  }
  if (options.headless)
    console.log('\nThere is no display, or none wanted: the client runs without visible windows.')

  const launchOptions: LaunchOptions = {
    args: positionals,
    userData,
    env: { ...helper.env, ...(pages && { VSL_RENDERER_URL: pages.url }) },
    hosts: Object.fromEntries(platformHosts.map((host) => [host, platform.port])),
    headless: options.headless,
    platform: options.platform as NodeJS.Platform | undefined,
    debugPort: Number(options['debug-port']),
    inspectPort: options.inspect ? INSPECT_PORT : undefined,
    sourceMaps: options.watch,
    isWatched: false,
    output: 'inherit',
  }
  const start = async () => {
    if (binary) return launchBinary(binary, launchOptions)
    const shell = await launch(launchOptions)
    shell.desktop.debugAddress().then(
      (address) => console.log(`Look into the pages at ${address}\n`),
      () => {},
    )
    return shell
  }

  let client: Awaited<ReturnType<typeof start>> | undefined
  let isStopping = false
  const stop = async (code: number) => {
    if (isStopping) return
    isStopping = true
    await client?.quit()
    await Promise.all([pages?.stop(), helper.stop(), platform.stop()])
    process.exit(code)
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void stop(0))

  const run = async (started?: Shell): Promise<void> => {
    const own = (client = await (started ?? start()))
    const code = await own.ended
    const successor = 'successor' in own ? await own.successor : null
    if (successor && own === client && !isStopping) return run(successor)
    await successor?.kill()
    // If `client` has changed, a newer build has taken over. Otherwise the user has closed the client.
    if (own === client) await stop(code ?? 1)
  }
  if (!pages) return run()
  watchShellSide(async () => {
    const before = client
    client = undefined
    if (before) console.log('[start] Restarting with the new build')
    await before?.quit()
    await run()
  })
}

await main()
