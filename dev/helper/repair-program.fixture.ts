import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { DevHelper } from '.'
import { repairCommandScript } from './repair-commands'

/**
 * The helper program for tests that start it. Windows runs no script as a program: there it is Node.js itself, which
 * takes `repair-command` for a script of the current folder.
 */
export async function repairProgram(helper: DevHelper): Promise<string> {
  const folder = helper.env.VSL_DEV_RESOURCE_DIR!
  if (process.platform !== 'win32') return path.join(folder, 'vostrala-helper')
  await writeFile(path.join(folder, 'repair-command.js'), `import('${pathToFileURL(repairCommandScript)}')`)
  process.chdir(folder)
  return process.execPath
}
