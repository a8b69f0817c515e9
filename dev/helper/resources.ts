import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { repairCommandScript } from './repair-commands'

const serviceStatus = {
  status: 'present',
  source: 'native_scm',
  services: [
    {
      name: 'VostralaHelper',
      status: 'present',
      state: 'Running',
      start_mode: 2,
      exit_code: 0,
      delayed_auto_start: true,
      installation_owner_verified: true,
      installed_path_matches: true,
      executable_exists: true,
      config_error_code: 0,
      checkpoint: 0,
      wait_hint_ms: 0,
    },
    { name: 'VostralaWandertuftHelper', status: 'missing' },
  ],
}

const helperScript = (build: string) => `#!/bin/sh
case $1 in
repair-command) exec "${process.execPath}" "${repairCommandScript}" "$2" "$3" ;;
service-status) echo '${JSON.stringify(serviceStatus)}' ;;
network-evidence) shift; echo "{\\"status\\":\\"present\\",\\"ports\\":\\"$*\\"}" ;;
*) echo "vostrala-helper ${build}" ;;
esac
`

const stubScript = (name: string) => `#!/bin/sh\necho "${name} 2.4.0"\n`

/**
 * Writes programs that print their version, and a helper that also reports its service and runs the steward's commands.
 * Each program also exists under its Windows name, because a client may run the code for another system than this one.
 */
export async function writePrograms(folder: string, build: string) {
  await mkdir(folder, { recursive: true })
  const programs = {
    'vostrala-helper': helperScript(build),
    'vostrala-netcore': stubScript('vostrala-netcore'),
    'vostrala-netcli': stubScript('vostrala-netcli'),
  }
  for (const [name, script] of Object.entries(programs)) {
    // Windows can't start scripts, and may take a script for a 16-bit program. It just refuses an empty file.
    const text = process.platform === 'win32' ? '' : script
    for (const file of [name, `${name}.exe`]) await writeFile(path.join(folder, file), text, { mode: 0o755 })
  }
}
