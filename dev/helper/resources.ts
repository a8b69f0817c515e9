import { chmod, mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'

/** Programs that only know their version: enough for a client that looks whether they are there. */
export async function writeStubPrograms(folder: string, build: string) {
  await mkdir(folder, { recursive: true })
  const programs = { 'vostrala-helper': build, 'vostrala-netcore': '2.4.0', 'vostrala-netcli': '2.4.0' }
  for (const [name, version] of Object.entries(programs)) {
    const file = path.join(folder, name)
    await writeFile(file, `#!/bin/sh\necho "${name} ${version}"\n`)
    await chmod(file, 0o755)
  }
}
