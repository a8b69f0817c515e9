// Prepares a new machine for the other scripts: installs the packages, and a browser for the client's windows. This is
// plain JavaScript without imports from node_modules, because there may be none yet.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))
const stamp = path.join(root, 'node_modules/.vostrala-installed')

function fail(sentence) {
  console.error(`\n${sentence}\n`)
  process.exit(1)
}

function run(command, args, options = {}) {
  const done = spawnSync(command, args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
    ...options,
  })
  return done.status === 0
}

const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  fail(`Node.js ${process.versions.node} is too old: install 20.19 or later from https://nodejs.org`)
}

function packagesAreCurrent() {
  if (!existsSync(stamp)) return false
  return readFileSync(stamp, 'utf8') === String(statSync(path.join(root, 'package-lock.json')).mtimeMs)
}

if (!packagesAreCurrent()) {
  console.log('[setup] installing packages')
  // The npm package of the shell downloads its binary only on request. `npm start` does this.
  if (!run('npm', ['ci', '--ignore-scripts', '--loglevel=error'])) {
    fail('The packages could not be installed. Look at the lines above, then run: npm ci --ignore-scripts')
  }
  writeFileSync(stamp, String(statSync(path.join(root, 'package-lock.json')).mtimeMs))
}

const { findBrowser } = await import('./browser.mjs')
// Other systems can do without a browser: `npm start` downloads the desktop shell. Scripts that need a browser say so.
if (!findBrowser() && existsSync('/etc/debian_version')) {
  if (process.getuid?.() !== 0) fail('Chromium is missing. Run: sudo apt-get install chromium')
  console.log('[setup] installing Chromium')
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const installed =
    run('apt-get', ['update', '-qq'], { env }) &&
    run('apt-get', ['install', '-y', '-qq', 'chromium'], { env })
  if (!installed) fail('Chromium could not be installed. Run: apt-get update && apt-get install chromium')
}
