import { bridge } from '../bridge'
import { apiRequest } from '../request'

interface ReleaseArtifact {
  platform: string
  arch: string
  kind: string
  /** Whether the client can install this artifact itself. */
  auto_update: boolean
  download_url: string
  /** Missing or 0 if the server doesn't know the size. */
  size_bytes?: number
}

export interface ClientRelease {
  update_available: boolean
  /** Whether the running version must be replaced. */
  mandatory: boolean
  /** Whether the running version is outdated. */
  deprecated: boolean
  message: string
  /** `notes` is Markdown. */
  latest: { version: string; title: string; notes: string; artifacts: ReleaseArtifact[] } | null
}

const text = (value: unknown) => (typeof value === 'string' ? value : '')

function readRelease(reply: unknown, variant: string): ClientRelease {
  const release = Object(reply)
  // An older server answers with a list of downloads, which says nothing about updates.
  if (typeof release.update_available !== 'boolean') throw new Error('更新接口返回了下载目录')
  if ((release.variant ?? 'offline') !== variant) throw new Error('更新接口客户端变体不匹配，请先更新服务端')
  const { latest } = release
  return {
    update_available: release.update_available,
    mandatory: release.mandatory === true,
    deprecated: release.deprecated === true,
    message: text(release.message),
    latest: latest
      ? {
          version: text(latest.version),
          title: text(latest.title),
          notes: text(latest.notes),
          artifacts: Array.isArray(latest.artifacts) ? latest.artifacts : [],
        }
      : null,
  }
}

/** Asks the server for the latest release of this client. `override` replaces the user's channel. */
export async function fetchLatestRelease(override?: string): Promise<ClientRelease> {
  const { version, platform, arch, updateChannel, variant, deviceId } = await bridge().app.info()
  const channel = override ?? updateChannel
  const query = { current: version, platform, arch, channel, variant, device_id: deviceId }
  return readRelease(await apiRequest('/public/client/latest', { query }), variant)
}

const platforms: Record<string, string> = { win32: 'windows', darwin: 'macos' }

export interface Machine {
  platform: string
  arch: string
  /** The client's edition, such as 'offline'. */
  variant: string
}

/** Describes this machine with the names that release artifacts use. */
export const machineOf = ({ platform, arch, variant }: Machine): Machine => ({
  platform: platforms[platform] ?? 'linux',
  arch: arch === 'arm64' ? 'arm64' : 'x64',
  variant,
})

const isFor = (artifact: ReleaseArtifact, { platform, arch }: Machine) =>
  artifact.platform === platform && artifact.arch === arch

/** Returns the installer for this machine, else one for the same system, else null. */
export function installerFor({ latest }: ClientRelease, machine: Machine): ReleaseArtifact | null {
  const installers = latest?.artifacts.filter(
    ({ kind, platform }) => kind === 'installer' && platform === machine.platform,
  )
  return installers?.find((artifact) => isFor(artifact, machine)) ?? installers?.[0] ?? null
}

export const installsItself = ({ latest }: ClientRelease, machine: Machine): boolean =>
  latest?.artifacts.some((artifact) => artifact.auto_update === true && isFor(artifact, machine)) ?? false
