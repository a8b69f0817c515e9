import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { root } from '../../scripts/root'
import { shellArguments } from './arguments'
import { devCertificate } from './certificate'
import { hasDisplay, type LaunchOptions } from './launch'

const shellPackage = path.join(root, 'node_modules/electron')

/** Returns the path of the desktop shell's own binary, or null if it isn't installed. */
export function installedBinary() {
  const pointer = path.join(shellPackage, 'path.txt')
  const file = existsSync(pointer) ? path.join(shellPackage, 'dist', readFileSync(pointer, 'utf8')) : null
  return file && existsSync(file) ? file : null
}

/** Downloads the binary with the package's own installer, which verifies it. Returns null if this fails. */
export function fetchBinary() {
  console.log('[start] Fetching the desktop shell')
  const report = new URL('download-report.mjs', import.meta.url).href
  const done = spawnSync(process.execPath, ['--import', report, path.join(shellPackage, 'install.js')], {
    stdio: 'inherit',
    env: { ...process.env, ELECTRON_GET_NO_PROGRESS: '1' },
  })
  if (done.status === 0) return installedBinary()
  console.log(
    '[start] It could not be fetched: Node.js and Chromium stand in. To try it by hand: npx install-electron',
  )
  return null
}

/** Starts the client in the real shell. It has no headless mode, so it needs a display. */
export async function launchBinary(binary: string, options: LaunchOptions) {
  if (!hasDisplay()) throw new Error('The desktop shell needs a display')
  const { application = root, hosts = {}, env } = options
  const { spki } = await devCertificate(Object.keys(hosts))
  const child = spawn(
    binary,
    [
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      ...shellArguments({ ...options, application, spki }),
    ],
    { cwd: application, env: { ...process.env, ...env }, stdio: 'inherit' },
  )
  const ended = new Promise<number | null>((resolve, reject) => {
    child.once('error', reject)
    child.once('exit', resolve)
  })
  return {
    ended,
    quit() {
      child.kill()
      return ended
    },
  }
}
