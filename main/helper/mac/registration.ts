import { createHash } from 'node:crypto'
import { mkdir, readFile, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { isRecord, isText } from '../../ipc/read'
import { writeJsonAtomic } from '../../system/write-json'

interface RegistrationRecord {
  schema: 1
  fingerprint: string
  /** The files are registered, but the helper that the system starts from them hasn't answered yet. */
  pending?: true
}

const MAX_RECORD = 1024
const MAX_HELPER = 32 * 1024 * 1024
const MAX_PLIST = 65_536

async function readBundled(file: string, limit: number): Promise<Buffer> {
  const { size } = await stat(file).then((found) => (found.isFile() ? found : { size: Infinity }))
  if (size > limit) throw new Error('invalid bundled helper files')
  return readFile(file)
}

async function computeFingerprint(resourceDir: string, plistName: string): Promise<string> {
  const plist = path.join(resourceDir, '..', 'Library', 'LaunchDaemons', plistName)
  return createHash('sha256')
    .update(await realpath(resourceDir))
    .update('\0')
    .update(await readBundled(path.join(resourceDir, 'vostrala-helper'), MAX_HELPER))
    .update('\0')
    .update(await readBundled(plist, MAX_PLIST))
    .digest('hex')
}

async function readRecord(file: string): Promise<Partial<RegistrationRecord>> {
  try {
    if ((await stat(file)).size > MAX_RECORD) return {}
    const record: unknown = JSON.parse(await readFile(file, 'utf8'))
    if (!isRecord(record) || record.schema !== 1 || !isText(record.fingerprint)) return {}
    return { fingerprint: record.fingerprint, ...(record.pending === true && { pending: true }) }
  } catch {
    return {}
  }
}

export type HelperRegistration = ReturnType<typeof createHelperRegistration>

/** Remembers which daemon files the system got, so that an updated app registers its new helper once. */
export function createHelperRegistration(resourceDir: string, plistName: string, file: string) {
  let computing: Promise<string> | null = null
  let confirmed: string | null = null
  let registered: string | null = null

  function fingerprint(): Promise<string> {
    computing ??= computeFingerprint(resourceDir, plistName).catch((error: unknown) => {
      computing = null
      throw error
    })
    return computing
  }

  async function write(record: RegistrationRecord) {
    await mkdir(path.dirname(file), { recursive: true })
    await writeJsonAtomic(file, record)
  }

  return {
    /** Whether the app's daemon files differ from those whose helper last answered. */
    async changed(): Promise<boolean> {
      const current = await fingerprint()
      if (confirmed === current) return false
      const record = await readRecord(file)
      return record.fingerprint !== current || record.pending === true
    },

    async pending(): Promise<boolean> {
      const current = await fingerprint()
      if (registered === current) return true
      const record = await readRecord(file)
      return record.fingerprint === current && record.pending === true
    },

    async registered() {
      registered = await fingerprint()
      confirmed = null
      await write({ schema: 1, fingerprint: registered, pending: true })
    },

    /** Called when a helper from the app's current files has answered. */
    async confirm() {
      const current = await fingerprint()
      if (confirmed === current) return
      confirmed = current
      registered = null
      await write({ schema: 1, fingerprint: current })
    },
  }
}
