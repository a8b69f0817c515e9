import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { DevHelper } from '.'
import { repairCommandScript } from './repair-commands'

/**
 * The helper program for tests that start it. Windows runs no script as a program: there it is Node.js itself, which
 * takes `repair-command` for a script of the current folder.
 */
export async function repairProgram(helper: DevHelper): Promise<string> {
  if (process.platform !== 'win32') return path.join(helper.env.VSL_DEV_RESOURCE_DIR!, 'vostrala-helper')
  // In no folder of its own: Windows removes none in which a process stands.
  const folder = tmpdir()
  await writeFile(path.join(folder, 'repair-command.js'), `import('${pathToFileURL(repairCommandScript)}')`)
  process.chdir(folder)
  return process.execPath
}
