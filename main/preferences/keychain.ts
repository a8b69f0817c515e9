import type { SafeStorage } from 'electron'
import { isText } from '../ipc/read'

export type Keychain = ReturnType<typeof createKeychain>

/** Seals secrets for the disk with the system's keychain. */
export function createKeychain(
  storage: Pick<SafeStorage, 'isEncryptionAvailable' | 'encryptString' | 'decryptString'>,
) {
  // What is on the disk already stays there as it is: a keychain that is locked for a moment must not cost a sign-in.
  const sealedForms = new Map<string, string>()

  function available(): boolean {
    try {
      return storage.isEncryptionAvailable()
    } catch {
      return false
    }
  }

  return {
    available,

    seal(secret: string): string | null {
      const known = sealedForms.get(secret)
      if (known) return known
      if (!available()) return null
      const sealed = storage.encryptString(secret).toString('base64')
      sealedForms.set(secret, sealed)
      return sealed
    },

    open(sealed: unknown): string | null {
      if (!isText(sealed) || sealed === '' || !available()) return null
      try {
        const secret = storage.decryptString(Buffer.from(sealed, 'base64'))
        if (secret) sealedForms.set(secret, sealed)
        return secret || null
      } catch (error) {
        console.warn('[preferences] 令牌解密失败，需要重新登录', error)
        return null
      }
    },

    /** Forgets the sealed forms of secrets that are no longer stored. */
    keepOnly(secrets: Set<string>) {
      for (const secret of sealedForms.keys()) if (!secrets.has(secret)) sealedForms.delete(secret)
    },
  }
}
