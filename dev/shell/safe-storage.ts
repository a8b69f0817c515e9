import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { SafeStorage } from 'electron'
import { app } from './app'
import { complete } from './missing'
import { ensureFolder } from './paths'
import { record } from './record'

const version = Buffer.from('v10')

/** Returns the keychain's key for this client. Only a stand-in may store it beside the data that it protects. */
function key() {
  const file = path.join(ensureFolder(app.getPath('userData')), 'Keychain')
  try {
    writeFileSync(file, randomBytes(32), { flag: 'wx', mode: 0o600 })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
  return readFileSync(file)
}

// Like the shell, returns false until the application is ready. A client that asks too early loses its secrets.
const isAvailable = () => app.isReady() && record.keychainAvailable

/**
 * Whether every secret is refused. A real keychain may do so although it is available, because it is locked or the user
 * has declined. This one does so while the file `Keychain.locked` exists, which a test can create before a start.
 */
const refuses = () => !isAvailable() || existsSync(path.join(app.getPath('userData'), 'Keychain.locked'))

function encrypt(text: string) {
  if (refuses()) throw new Error('Error while encrypting the text provided to safeStorage.encryptString.')
  const nonce = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key(), nonce)
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([version, nonce, cipher.getAuthTag(), body])
}

function decrypt(data: Buffer) {
  const failed = 'Error while decrypting the ciphertext provided to safeStorage.decryptString.'
  if (refuses() || !data.subarray(0, 3).equals(version)) throw new Error(failed)
  try {
    const decipher = createDecipheriv('aes-256-gcm', key(), data.subarray(3, 15)).setAuthTag(
      data.subarray(15, 31),
    )
    return Buffer.concat([decipher.update(data.subarray(31)), decipher.final()]).toString('utf8')
  } catch {
    throw new Error(failed)
  }
}

export const safeStorage = complete('safeStorage', {
  isEncryptionAvailable: isAvailable,
  encryptString: encrypt,
  decryptString: decrypt,
  isAsyncEncryptionAvailable: async () => isAvailable(),
  encryptStringAsync: async (text: string) => encrypt(text),
  decryptStringAsync: async (data: Buffer) => ({ result: decrypt(data), shouldReEncrypt: false }),
  getSelectedStorageBackend: () => (app.isReady() ? ('gnome_libsecret' as const) : ('unknown' as const)),
} satisfies Pick<
  SafeStorage,
  | 'isEncryptionAvailable'
  | 'encryptString'
  | 'decryptString'
  | 'isAsyncEncryptionAvailable'
  | 'encryptStringAsync'
  | 'decryptStringAsync'
  | 'getSelectedStorageBackend'
>)
