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
  /** The folder for the finished packages. */
  output: string
  /** The folder of the programs, drivers and native modules that come from elsewhere. */
  components: string
  /** The name on a certificate that Windows holds, such as one on a USB key. `WIN_CSC_LINK` names one in a file. */
  publisher?: string
}

/** The only packages that the build doesn't bundle: one that only some Windows machines load, and its dependency. */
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
  // False prevents a search for native modules to rebuild, which would look at every installed package.
  beforeBuild: async () => false,
  publish: {
    provider: 'generic',
    url: `${site.apiOrigin}/api/v1/public/client/feed/public/`,
    // By default, "1.1.0-beta.1" would be announced in `beta.yml`. No client reads it: `url` names their channel.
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
    // The changed fuses break the shell's own signature, and Apple silicon doesn't start a program with a broken one.
    // This signs the program again, in case there is no Developer ID. It only works on a Mac.
    resetAdHocDarwinSignature: packer === 'darwin',
  },
  extraResources: licencesEntry(output),
  win: {
    target: { target: 'nsis', arch: 'x64' },
    // Before a repair, the client looks for this name when it checks its install path.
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
    // An installed client looks for its setup program under exactly this name.
    artifactName: `${mainEdition.installer}-\${version}-x64-setup.exe`,
    perMachine: true,
    installerLanguages: 'zh_CN',
    language: '2052',
  },
  mac: {
    target: ['dmg', 'zip'].map((target) => ({ target, arch: ['x64', 'arm64'] })),
    artifactName: 'vostrala-${version}-${arch}.${ext}',
    category: 'public.app-category.social-networking',
    // The default is the launch daemon's own identifier. macOS would then take the shell's program for the daemon.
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
