import { spawnSync } from 'node:child_process'
import path from 'node:path'
import type { TestProject } from 'vitest/node'
import { isBuilt } from './build-stamp'
import { root } from './root'

function buildChanges() {
  if (isBuilt()) return
  const script = path.join(root, 'scripts/build.ts')
  // The build runs in a process of its own. In the test runner's environment, it would be a development build.
  const { status } = spawnSync(process.execPath, ['--import', 'tsx', script, '--changes'], {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, NODE_ENV: 'production' },
  })
  if (status !== 0) throw new Error('The client could not be built: the reason stands above')
}

/** Runs once before the tests of the built client; in watch mode, before each run that holds some of them. */
export default function setup(project: TestProject) {
  project.onTestsRerun((tests) => {
    if (tests.some((test) => test.project === project)) buildChanges()
  })
  buildChanges()
}
