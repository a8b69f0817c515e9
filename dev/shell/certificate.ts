import { createHash, randomUUID, X509Certificate } from 'node:crypto'
import { link, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { root } from '../../scripts/root'

export interface DevCertificate {
  key: string
  cert: string
  /** The digest of the public key. The browser accepts only the certificate with this key. */
  spki: string
}

/** Returns the certificate of the local servers that stand in for these hosts. The first call creates and stores it. */
export async function devCertificate(hosts: string[]): Promise<DevCertificate> {
  const names = [...new Set(['localhost', ...hosts])].sort()
  const digest = createHash('sha256').update(names.join()).digest('hex').slice(0, 12)
  const file = path.join(root, '.dev', `certificate-${digest}.json`)
  const stored = await readFile(file, 'utf8').catch(() => null)
  if (stored) return JSON.parse(stored) as DevCertificate

  const { generate } = await import('selfsigned')
  const made = await generate([{ name: 'commonName', value: 'Vostrala development' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notAfterDate: new Date(Date.now() + 20 * 365 * 86_400_000),
    extensions: [{ name: 'subjectAltName', altNames: names.map((value) => ({ type: 2, value })) }],
  })
  const publicKey = new X509Certificate(made.cert).publicKey.export({ type: 'spki', format: 'der' })
  const certificate = {
    key: made.private,
    cert: made.cert,
    spki: createHash('sha256').update(publicKey).digest('base64'),
  }
  const own = `${file}-${randomUUID()}`
  await mkdir(path.dirname(file), { recursive: true })
  await writeFile(own, JSON.stringify(certificate), { mode: 0o600 })
  // Clients that start at the same time each create a certificate. The first `link` succeeds, and all use its file.
  await link(own, file).catch(() => {})
  await rm(own)
  return JSON.parse(await readFile(file, 'utf8')) as DevCertificate
}
