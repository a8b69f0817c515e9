import type { SafeStorage } from 'electron'
import { isText } from '../ipc/read'

export type Keychain = ReturnType<typeof createKeychain>

/** Seals secrets for the disk: encrypts them with the system's keychain. */
export function createKeychain(
  storage: Pick<SafeStorage, 'isEncryptionAvailable' | 'encryptString' | 'decryptString'>,
) {
  function available(): boolean {
    try {
      return storage.isEncryptionAvailable()
    } catch {
      return false
    }
  }

  return {
    available,

    /** Returns null if the keychain isn't available, because a secret is never written without encryption. */
    seal(secret: string): string | null {
      try {
        return available() ? storage.encryptString(secret).toString('base64') : null
      } catch {
        return null
      }
    },

    open(sealed: unknown): string | null {
      if (!isText(sealed) || sealed === '' || !available()) return null
      try {
        return storage.decryptString(Buffer.from(sealed, 'base64')) || null
      } catch (error) {
        console.warn('[preferences] 令牌解密失败，需要重新登录', error)
        return null
      }
    },
  }
}
