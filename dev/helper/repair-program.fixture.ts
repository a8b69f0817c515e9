import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { DevHelper } from '.'
import { repairCommandScript } from './repair-commands'

/**
 * Returns the path of the helper program for tests that start it. Windows can't start a script as a program. There the
 * path is that of Node.js, which takes the argument `repair-command` for a script in the current folder.
 */
export async function repairProgram(helper: DevHelper): Promise<string> {
  if (process.platform !== 'win32') return path.join(helper.env.VSL_DEV_RESOURCE_DIR!, 'vostrala-helper')
  // This process enters the folder. Windows couldn't remove it after that, so no new folder is created for the test.
  const folder = tmpdir()
  await writeFile(path.join(folder, 'repair-command.js'), `import('${pathToFileURL(repairCommandScript)}')`)
  process.chdir(folder)
  return process.execPath
}
