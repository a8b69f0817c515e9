import path from 'node:path'
import { parseArgs } from 'node:util'
import { buildAll } from '../build'
import { root } from '../root'
import { describeMissing, foreignFiles, markPrograms, type System } from './components'
import { pack } from './pack'

const help = `Builds the client and packs it into installers, which land in out/packages.

npm run package                  for this system
npm run package -- windows mac   for the systems named; those for macOS can only be made there

What comes from elsewhere lies in build/components (VSL_COMPONENTS names another folder):
  Windows  ${foreignFiles.windows.join(', ')}
  macOS    ${foreignFiles.mac.join(', ')}
           each for Intel and Apple processors in one file
The client works only with a helper that was built for the same version, which package.json holds.

Addresses are those of packages/site. Without a certificate the installers come out unsigned:
  WIN_CSC_LINK, WIN_CSC_KEY_PASSWORD          the certificate for Windows, as a file
  VSL_PUBLISHER                               or the name on one that Windows holds, as from a USB key
  CSC_LINK, CSC_KEY_PASSWORD                  the Developer ID certificate, unless the Mac's keychain has it
  APPLE_ID, APPLE_APP_SPECIFIC_PASSWORD, APPLE_TEAM_ID
                                              the account that Apple's notary service knows
`

function fail(sentence: string): never {
  console.error(`[package] ${sentence}`)
  process.exit(1)
}

/** The files that installed clients read first when they look for an update. */
const announcements: Record<System, string> = { windows: 'latest.yml', mac: 'latest-mac.yml' }

const isSystem = (name: string): name is System => Object.hasOwn(foreignFiles, name)

function readSystems(names: string[]): System[] {
  const unknown = names.find((name) => !isSystem(name))
  if (unknown) fail(`There are no installers for "${unknown}", only for windows and mac`)
  if (names.includes('mac') && process.platform !== 'darwin')
    fail('The installers for macOS can only be made on a Mac')
  if (names.length > 0) return names.filter(isSystem)
  if (process.platform === 'win32') return ['windows']
  if (process.platform === 'darwin') return ['mac']
  fail('The client has no installer for this system: name windows or mac')
}

async function makePackages(systems: System[]) {
  const components = path.resolve(root, process.env.VSL_COMPONENTS ?? 'build/components')
  const missing = describeMissing(components, systems)
  if (missing) fail(missing)
  if (systems.includes('mac')) markPrograms(components)
  await buildAll()
  const settings = {
    output: path.join(root, 'out/packages'),
    components,
    publisher: process.env.VSL_PUBLISHER,
  }
  const made = await pack(systems, settings).catch((error: Error) =>
    fail(`The packages could not be made: ${error.message}`),
  )
  const files = [...made, ...systems.map((system) => path.join(settings.output, announcements[system]))]
  console.log('[package] The update feed needs all of these:')
  for (const file of files) console.log(`[package] ${path.relative(root, file)}`)
}

const { values, positionals } = parseArgs({ options: { help: { type: 'boolean' } }, allowPositionals: true })
if (values.help) console.log(help)
else await makePackages(readSystems(positionals))
