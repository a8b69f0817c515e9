import path from 'node:path'
import { site } from '@vostrala/site'
import { brand, copyrightNotice } from '@vostrala/site/brand'
import type { Configuration } from 'electron-builder'
import { mainEdition } from '../../main/helper/windows/editions'
import { systemComponents } from '../../main/helper/windows/system-install'
import { APP_ID } from '../../main/runtime/app-id'
import { root } from '../root'
import { foreignFiles } from './components'
import { launchDaemonEntry } from './launch-daemon'
import { licencesEntry } from './licences'

export interface PackageSettings {
  /** Where the packages go. */
  output: string
  /** The folder of the programs, drivers and native modules that come from elsewhere. */
  components: string
  /** The name on a certificate that Windows holds, as from a USB key. One in a file is named by the environment. */
  publisher?: string
}

/** The build bundles every package but this one with its dependency, which only some Windows machines load. */
const unbundled = ['iconv-lite', 'safer-buffer']
const modulePackage = (name: string) => ({
  from: `node_modules/${name}`,
  to: `node_modules/${name}`,
  filter: ['**/*', '!**/*.{md,ts}', '!tests.js'],
})

export const packageConfiguration = (
  { output, components, publisher }: PackageSettings,
  packer: NodeJS.Platform = process.platform,
): Configuration => ({
  appId: APP_ID,
  productName: brand.name,
  copyright: copyrightNotice(),
  extraMetadata: { author: { name: brand.company } },
  directories: { output, buildResources: path.join(root, 'build') },
  files: ['package.json', 'out/{main,bridge,renderer}/**', '!**/*.map', ...unbundled.map(modulePackage)],
  // Else it looks for native modules to rebuild, and at every package that is installed.
  beforeBuild: async () => false,
  publish: {
    provider: 'generic',
    url: `${site.apiOrigin}/api/v1/public/client/feed/public/`,
    // Else "1.1.0-beta.1" would be announced in beta.yml, which no client reads: the address has the channel.
    channel: 'latest',
  },
  protocols: { name: brand.name, schemes: ['vostrala'] },
  electronFuses: {
    runAsNode: false,
    enableNodeOptionsEnvironmentVariable: false,
    enableNodeCliInspectArguments: false,
    enableEmbeddedAsarIntegrityValidation: true,
    onlyLoadAppFromAsar: true,
    enableCookieEncryption: true,
    // Setting these breaks the signature that the shell came with, and Apple silicon starts no program with a broken one.
    // Without a Developer ID nobody signs it anew; only a Mac can.
    resetAdHocDarwinSignature: packer === 'darwin',
  },
  extraResources: licencesEntry(output),
  win: {
    target: { target: 'nsis', arch: 'x64' },
    // The client's check of its install path, which comes before a repair, looks for this name.
    executableName: 'vostrala',
    signtoolOptions: publisher ? { certificateSubjectName: publisher } : undefined,
    extraResources: [
      { from: path.join(root, 'resources/tray'), to: 'tray', filter: 'tray.ico' },
      { from: components, filter: 'keystate-win32.node' },
      // build/installer.nsh hands these to the helper, which installs them for the whole system.
      { from: components, to: 'system-components', filter: systemComponents },
    ],
  },
  nsis: {
    // Under this very name an installed client looks for its own setup program.
    artifactName: `${mainEdition.installer}-\${version}-x64-setup.exe`,
    perMachine: true,
    installerLanguages: 'zh_CN',
    language: '2052',
  },
  mac: {
    target: ['dmg', 'zip'].map((target) => ({ target, arch: ['x64', 'arm64'] })),
    artifactName: 'vostrala-${version}-${arch}.${ext}',
    category: 'public.app-category.social-networking',
    // Left out, this would be the launch daemon's label.
    helperBundleId: `${APP_ID}.shell`,
    entitlements: path.join(root, 'build/entitlements.mac.plist'),
    entitlementsInherit: path.join(root, 'build/entitlements.mac.plist'),
    extendInfo: {
      CFBundleDevelopmentRegion: 'zh_CN',
      NSMicrophoneUsageDescription: '和队友语音聊天需要使用麦克风。',
      NSScreenCaptureUsageDescription: '比赛录像需要采集你选中的窗口或屏幕。',
      NSAudioCaptureUsageDescription: '比赛录像需要采集游戏的声音。',
    },
    extraResources: [
      { from: path.join(root, 'resources/tray'), to: 'tray', filter: 'trayTemplate*.png' },
      { from: components, filter: foreignFiles.mac },
    ],
    extraFiles: launchDaemonEntry(output),
  },
})
