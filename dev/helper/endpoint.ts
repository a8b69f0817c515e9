import { randomBytes } from 'node:crypto'
import path from 'node:path'

/** An unused address to listen on: a file in this folder, or a named pipe on Windows, which can't listen on a file. */
export function freshEndpoint(folder: string) {
  const name = `vsl-${randomBytes(6).toString('hex')}`
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : path.join(folder, `${name}.sock`)
}
