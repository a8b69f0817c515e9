import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type Iconv from 'iconv-lite'

/** Runs `reg.exe` and gives what it printed; throws when that fails. */
type Reg = (...args: string[]) => Buffer

const CODE_PAGES = 'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Nls\\CodePage'

const readValue = (output: string, name: string) =>
  new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.*?)\\s*$`, 'm').exec(output)?.[1]

/** Reads a value with `reg.exe`. It prints in the code page of the console, which differs between machines. */
function queryValue(reg: Reg, key: string, name: string): string | undefined {
  const query = (queriedKey: string, value: string) => reg('query', queriedKey, '/v', value)
  const output = query(key, name)
  if (output.every((byte) => byte < 0x80)) return readValue(output.toString('ascii'), name)
  const page = readValue(query(CODE_PAGES, 'OEMCP').toString('latin1'), 'OEMCP')
  const encoding = page === '65001' ? 'utf8' : `cp${page}`
  // Loaded only here: its tables are larger than all the rest of this process, and hardly any start needs them.
  const iconv = createRequire(import.meta.url)('iconv-lite') as typeof Iconv
  return readValue(iconv.decode(output, iconv.encodingExists(encoding) ? encoding : 'cp936'), name)
}

function readExport(text: string, name: string): string | undefined {
  // Only the first section holds the key's own values. A value goes on after a backslash at a line's end.
  const values = text.split(/^\[.*\]$/m)[1]?.replace(/\\\r\n\s*/g, '') ?? ''
  const [, quoted, bytes] = new RegExp(`^"${name}"=(?:"(.*)"|hex\\(2\\):(.*))$`, 'mi').exec(values) ?? []
  if (bytes) return Buffer.from(bytes.replaceAll(',', ''), 'hex').toString('utf16le').split('\0')[0]
  return quoted?.replace(/\\(.)/g, '$1')
}

/** Reads a value from an export of the key. An export is always UTF-16, but `reg.exe` can only write it to a file. */
function exportValue(reg: Reg, key: string, name: string): string | undefined {
  const folder = mkdtempSync(path.join(tmpdir(), 'vostrala-registry-'))
  try {
    const file = path.join(folder, 'key.reg')
    reg('export', key, file, '/y')
    return readExport(readFileSync(file, 'utf16le'), name)
  } finally {
    try {
      rmSync(folder, { recursive: true, force: true })
    } catch {
      // A virus scanner may keep the file open, so that it can't be removed. The value has been read anyway.
    }
  }
}

/** Reads a path from the registry. It may contain characters of any language. */
export function readRegistryPath(reg: Reg, key: string, name: string): string | undefined {
  const value = queryValue(reg, key, name)
  // No path contains a question mark. It replaces a character that the code page lacks, but that an export contains.
  return value?.includes('?') ? exportValue(reg, key, name) : value
}
