// Brings a fresh machine to where the other scripts can run: packages, and a browser for the windows.
// Plain JavaScript without imports from node_modules, because there may be none yet.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))
const stamp = path.join(root, 'node_modules/.vostrala-installed')

function fail(sentence) {
  console.error(`\n${sentence}\n`)
  process.exit(1)
}

function run(command, args, options = {}) {
  const done = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32', ...options })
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
  // The shell's npm package fetches its binary only when asked; `npm start` asks.
  if (!run('npm', ['ci', '--ignore-scripts', '--loglevel=error'])) {
    fail('The packages could not be installed. Look at the lines above, then run: npm ci --ignore-scripts')
  }
  writeFileSync(stamp, String(statSync(path.join(root, 'package-lock.json')).mtimeMs))
}

const { findBrowser } = await import('./browser.mjs')
if (!findBrowser()) {
  const isDebian = existsSync('/etc/debian_version')
  if (isDebian && process.getuid?.() === 0) {
    console.log('[setup] installing Chromium')
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    if (!run('apt-get', ['update', '-qq'], { env }) || !run('apt-get', ['install', '-y', '-qq', 'chromium'], { env })) {
      fail('Chromium could not be installed. Run: apt-get update && apt-get install chromium')
    }
  } else if (!shellBinaryInstalled()) {
    fail(
      isDebian
        ? 'Chromium is missing. Run: sudo apt-get install chromium'
        : 'Neither the desktop shell nor Chromium is installed. Run: npx install-electron (or set CHROMIUM_PATH to a browser)',
    )
  }
}

function shellBinaryInstalled() {
  const folder = path.dirname(createRequire(import.meta.url).resolve('electron/package.json'))
  return existsSync(path.join(folder, 'path.txt'))
}
