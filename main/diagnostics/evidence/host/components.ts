/*
 * Collects one record about the running client and one for each of its programs, native modules,
 * drivers and the app archive. `collectComponents` builds each path from the context and has
 * `hashArtifact` examine it; a program that is present is also run to learn its version. The work
 * is done in sequence under one abort signal, and the client's own record goes first in the
 * result.
 */
import path from 'node:path'
import { componentPath } from '../../../overlay/backends/components'
import type { DiagnosticContext } from '../../context'
import { hashArtifact, type ComponentArtifact } from './artifacts'

const PROGRAMS = ['vostrala-helper', 'vostrala-netcore', 'vostrala-netcli'] as const
const WINDOWS_DRIVERS = ['wintun.dll', 'Packet.dll', 'WinDivert64.sys', 'WinDivert.dll']

const clientRecord = ({ version, build, channel }: DiagnosticContext) => ({
  name: 'client',
  host: 'local',
  version,
  build,
  channel,
  runtimes: { ...process.versions },
  processes: ['main', 'preload', 'renderer'],
  pid: process.pid,
})

/** Describes the client and all its programs, modules and drivers. Damaged or foreign ones explain many faults. */
export async function collectComponents(context: DiagnosticContext, signal: AbortSignal) {
  const { resourceDir, clientResourceDir, platform, run, helperService } = context

  async function readVersion(program: (typeof PROGRAMS)[number], file: string): Promise<string | null> {
    const options = { timeout: 3000, maxBuffer: 4096, signal }
    const { error, stdout } =
      program === 'vostrala-helper'
        ? await helperService.traces.spawnTracedHelperCommand('version', run, file, ['version'], options)
        : await run(file, ['--version'], options)
    // A failed run and blank output both give null. So `version: null` means that the file is
    // there but told no version, while a record without `version` belongs to an absent program or
    // to a file that is never asked.
    return error ? null : stdout.trim() || null
  }

  const components: (ComponentArtifact & { version?: string | null })[] = []
  // The files are read one after another, because reading all at once would also slow down a running game.
  for (const program of PROGRAMS) {
    const file = componentPath(resourceDir, platform, program)
    const artifact = await hashArtifact(file, path.basename(file), signal)
    const isPresent = artifact.status === 'present'
    // Only a file reported as present is started. Otherwise `false` is spread, which adds no key.
    components.push({ ...artifact, ...(isPresent && { version: await readVersion(program, file) }) })
  }
  const others = [
    path.join(clientResourceDir, `keystate-${platform}.node`),
    ...(platform === 'darwin' ? [path.join(resourceDir, 'smappservice.node')] : []),
    ...(platform === 'win32' ? WINDOWS_DRIVERS.map((name) => path.join(resourceDir, name)) : []),
  ]
  for (const file of others) components.push(await hashArtifact(file, path.basename(file), signal))
  components.push(await hashArtifact(context.appArchive, 'client-artifact', signal))
  return [clientRecord(context), ...components]
}
