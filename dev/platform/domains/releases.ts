import { createHash, hkdfSync } from 'node:crypto'
import { gzipSync } from 'node:zlib'
import { blake2b } from '@noble/hashes/blake2.js'
import { Reply, type Call } from '../http/call'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'

interface Release {
  version: string
  title: string
  notes: string
  mandatory: boolean
  deprecated: boolean
  message: string
  variant: string
}

const BLOCK_SIZE = 255 * 32
const BLOCKS = 24
const INSTALLER_SIZE = BLOCK_SIZE * BLOCKS

/** The blocks of an installer, with the same bytes at every start. Every sixth block is different in each version. */
const blocksOf = (version: string) =>
  Array.from({ length: BLOCKS }, (_, block) =>
    Buffer.from(hkdfSync('sha256', block % 6 ? 'shared' : version, '', `installer/${block}`, BLOCK_SIZE)),
  )

const installerOf = (version: string) => Buffer.concat(blocksOf(version))

/** Returns the block map of an installer. An updater compares two maps to find the blocks that it already has. */
function blockMapOf(version: string): Buffer {
  const blocks = blocksOf(version)
  const sizes = blocks.map(({ length }) => length)
  const checksums = blocks.map((block) => Buffer.from(blake2b(block, { dkLen: 18 })).toString('base64'))
  return gzipSync(JSON.stringify({ version: '2', files: [{ name: 'file', offset: 0, sizes, checksums }] }))
}

/** The installer of any version, or its block map. */
function releaseFile(name: string): Buffer {
  const [, version, isMap] = /^vostrala-(.+)\.(?:exe|zip|AppImage)(\.blockmap)?$/.exec(name) ?? []
  if (!version) return refuse(404, 'not_found', '文件不存在')
  return isMap ? blockMapOf(version) : installerOf(version)
}

function isNewer(version: string, than: string): boolean {
  const [one = [], other = []] = [version, than].map((text) =>
    text.split('.').map((part) => Number.parseInt(part)),
  )
  const at = [0, 1, 2].find((part) => (one[part] ?? 0) !== (other[part] ?? 0)) ?? 0
  return (one[at] ?? 0) > (other[at] ?? 0)
}

/** Sends a file, or only the requested range. Updaters request the changed parts of an installer one by one. */
function sendBytes(call: Call, bytes: Buffer): Reply {
  const headers = { 'Content-Type': 'application/octet-stream', 'Accept-Ranges': 'bytes' }
  const range = /^bytes=(\d+)-(\d*)$/.exec(call.header('range'))
  if (!range) return new Reply(200, headers, bytes)
  const from = Number(range[1])
  const to = Math.min(range[2] ? Number(range[2]) : bytes.length - 1, bytes.length - 1)
  if (from > to) return new Reply(416, { 'Content-Range': `bytes */${bytes.length}` })
  return new Reply(
    206,
    { ...headers, 'Content-Range': `bytes ${from}-${to}/${bytes.length}` },
    bytes.subarray(from, to + 1),
  )
}

/** The smallest valid ZIP archive. It has no entries. */
const EMPTY_ZIP = Buffer.from(`504b0506${'00'.repeat(18)}`, 'hex')

export function createReleases(api: Routes) {
  let release: Release = {
    version: '1.0.0',
    title: '第一个版本',
    notes: '- 能开房，能说话，能联机',
    mandatory: false,
    deprecated: false,
    message: '',
    variant: 'offline',
  }

  const fileOf = (platform: string, version: string) =>
    `vostrala-${version}${platform === 'windows' ? '.exe' : platform === 'macos' ? '.zip' : '.AppImage'}`

  api.open('GET /public/client/latest', (call) => {
    const { version, title, notes, mandatory, deprecated, message, variant } = release
    const outdated = isNewer(version, call.query.get('current') ?? '')
    const artifacts = ['windows', 'macos', 'linux'].flatMap((platform) =>
      ['x64', 'arm64'].map((arch) => ({
        platform,
        arch,
        kind: 'installer',
        auto_update: platform !== 'linux',
        download_url: `${call.origin}/api/v1/public/client/dl/${fileOf(platform, version)}`,
        size_bytes: INSTALLER_SIZE,
      })),
    )
    return {
      update_available: outdated,
      mandatory: mandatory && outdated,
      deprecated: deprecated && outdated,
      message,
      variant,
      latest: { version, title, notes, artifacts },
    }
  })

  api.open('GET /public/client/feed/{channel}/{file}', (call) => {
    const file = call.param('file')
    const { version, variant } = release
    const description = /^latest(-mac|-linux)?(-arm64)?\.yml$/.exec(file)
    if (!description) return sendBytes(call, releaseFile(file))
    const platform = description[1] === '-mac' ? 'macos' : description[1] ? 'linux' : 'windows'
    const name = fileOf(platform, version)
    const sha512 = createHash('sha512').update(installerOf(version)).digest('base64')
    const lines = [
      `version: ${version}`,
      'files:',
      `  - url: ${name}`,
      `    sha512: ${sha512}`,
      `    size: ${INSTALLER_SIZE}`,
      `path: ${name}`,
      `sha512: ${sha512}`,
      "releaseDate: '2024-12-20T08:00:00.000Z'",
      `variant: ${variant}`,
    ]
    return new Reply(200, { 'Content-Type': 'text/yaml' }, `${lines.join('\n')}\n`)
  })

  api.open('GET /public/client/dl/{file}', (call) =>
    call.param('file') === 'system-components.zip'
      ? sendBytes(call, EMPTY_ZIP)
      : sendBytes(call, releaseFile(call.param('file'))),
  )

  api.open('GET /public/client/system-components', (call) => ({
    download_url: `${call.origin}/api/v1/public/client/dl/system-components.zip`,
    sha256: createHash('sha256').update(EMPTY_ZIP).digest('hex'),
    size_bytes: EMPTY_ZIP.length,
  }))

  return {
    file: releaseFile,
    publish(next: Partial<Release>) {
      release = { ...release, ...next }
    },
  }
}

export type Releases = ReturnType<typeof createReleases>
