import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'

/**
 * Programs that only know their version: enough for a client that looks whether they are there. Each stands under
 * its Windows name too, since a client may run the branches of another system than the one below it.
 */
export async function writeStubPrograms(folder: string, build: string) {
  await mkdir(folder, { recursive: true })
  const programs = { 'vostrala-helper': build, 'vostrala-netcore': '2.4.0', 'vostrala-netcli': '2.4.0' }
  for (const [name, version] of Object.entries(programs)) {
    // Windows runs no script as a program, and may take one for a 16-bit program. An empty file it just refuses.
    const text = process.platform === 'win32' ? '' : `#!/bin/sh\necho "${name} ${version}"\n`
    for (const file of [name, `${name}.exe`]) await writeFile(path.join(folder, file), text, { mode: 0o755 })
  }
}
