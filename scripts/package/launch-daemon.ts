import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { BUNDLE_PROGRAM, daemonIdentity } from '../../main/helper/evidence/launchd'
import { APP_ID } from '../../main/runtime/app-id'

const { label, plistName } = daemonIdentity(APP_ID)

const description = `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
  <dict>
    <key>Label</key>
    <string>${label}</string>
    <key>BundleProgram</key>
    <string>${BUNDLE_PROGRAM}</string>
    <key>AssociatedBundleIdentifiers</key>
    <string>${APP_ID}</string>
    <key>RunAtLoad</key>
    <true/>
    <key>KeepAlive</key>
    <true/>
  </dict>
</plist>
`

/** Writes the file that tells macOS how to run the helper from the client's bundle. */
export async function writeLaunchDaemon(folder: string) {
  await mkdir(folder, { recursive: true })
  await writeFile(path.join(folder, plistName), description)
}

/** The place of the launch daemon's file in the bundle. */
export const launchDaemonEntry = (folder: string) => ({
  from: path.join(folder, plistName),
  to: `Library/LaunchDaemons/${plistName}`,
})
