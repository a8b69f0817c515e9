import path from 'node:path'
import type { RepairResult } from '../../../bridge/records/repair'
import type { ProcessRunner } from '../../system/process-runner'
import { runPowerShell } from './powershell'
import { systemComponents } from './system-install'

const UNSAFE_LOCATION = 61005

/**
 * A repair runs these files with administrator rights. The script checks that nobody without these rights can change
 * the files, their folders, or any folder above. Exit codes: 2 missing, 183 file instead of folder or folder instead of
 * file, 61001 wrong owner, 61002 others may write, 61003 no access list, 61004 link, 61005 not a plain path on a local
 * disk. `AceFlags` is cast to a number because Windows PowerShell's bit operators fail on an enumeration of bytes.
 */
const SCRIPT = `
$wide = 0x500D0156
$narrow = 0x500D0140
$trusted = @('S-1-5-18', 'S-1-5-32-544', 'S-1-5-80-956008885-3418522649-1831038044-1853292631-2271478464')

function Get-VslInstallItem([string] $Path) {
  try { return [IO.File]::GetAttributes($Path) }
  catch [IO.FileNotFoundException] { return $null }
  catch [IO.DirectoryNotFoundException] { return $null }
}

function Assert-VslInstallItem([string] $Path, $Attributes, [bool] $Folder, [int] $Mask) {
  if ($Attributes -band [IO.FileAttributes]::ReparsePoint) { exit 61004 }
  if ([bool] ($Attributes -band [IO.FileAttributes]::Directory) -ne $Folder) { exit 183 }
  if ($Folder) { $security = [IO.Directory]::GetAccessControl($Path, 'Access, Owner') }
  else { $security = [IO.File]::GetAccessControl($Path, 'Access, Owner') }
  $raw = New-Object Security.AccessControl.RawSecurityDescriptor($security.GetSecurityDescriptorBinaryForm(), 0)
  if ($trusted -notcontains $raw.Owner.Value) { exit 61001 }
  if ($null -eq $raw.DiscretionaryAcl) { exit 61003 }
  foreach ($entry in $raw.DiscretionaryAcl) {
    if ([int] $entry.AceFlags -band [int] [Security.AccessControl.AceFlags]::InheritOnly) { continue }
    if ($entry.AceQualifier -ne [Security.AccessControl.AceQualifier]::AccessAllowed) { continue }
    if (($entry.AccessMask -band $Mask) -and ($trusted -notcontains $entry.SecurityIdentifier.Value)) { exit 61002 }
  }
}

function Assert-VslInstallPath([string] $Root, [string] $Mode, $Files) {
  if ($Root -notmatch '^[A-Za-z]:\\\\(?!\\\\)[^:<>"/|?*\\x00-\\x1f]*$') { exit 61005 }
  if ((New-Object IO.DriveInfo($Root.Substring(0, 1))).DriveType -ne [IO.DriveType]::Fixed) { exit 61005 }
  $names = $Root.Substring(3).Split([char] 92)
  foreach ($name in $names) { if ($name -eq '' -or $name -match '[. ]$') { exit 61005 } }
  $folders = @($Root.Substring(0, 3))
  foreach ($name in $names) { $folders += [IO.Path]::Combine($folders[-1], $name) }
  $folders += [IO.Path]::Combine($Root, 'resources')
  for ($index = 0; $index -lt $folders.Count; $index++) {
    $attributes = Get-VslInstallItem $folders[$index]
    if ($null -eq $attributes) { exit 2 }
    if ($index -ge $folders.Count - 2) { $mask = $wide } else { $mask = $narrow }
    Assert-VslInstallItem $folders[$index] $attributes $true $mask
  }
  foreach ($file in $Files) {
    $path = [IO.Path]::Combine($Root, $file)
    $attributes = Get-VslInstallItem $path
    if ($null -ne $attributes) { Assert-VslInstallItem $path $attributes $false $wide }
    elseif ($Mode -eq 'installed') { exit 2 }
  }
}

Assert-VslInstallPath $VslInput.root $VslInput.mode $VslInput.files
exit 0
`

const FILES = ['vostrala.exe', 'resources\\app.asar', ...systemComponents.map((name) => `resources\\${name}`)]

/** Checks whether the helper may run as administrator from its folder. Returns null, or a code that says why not. */
export async function assertInstallPath(
  helper: string,
  isRepair: boolean,
  machine: { run: ProcessRunner; env: NodeJS.ProcessEnv },
): Promise<number | null> {
  const resources = path.win32.dirname(helper)
  const isExpected =
    path.win32.basename(helper).toLowerCase() === 'vostrala-helper.exe' &&
    path.win32.basename(resources).toLowerCase() === 'resources'
  if (!isExpected) return UNSAFE_LOCATION
  const { error } = await runPowerShell(machine.run, machine.env, {
    text: SCRIPT,
    input: { root: path.win32.dirname(resources), mode: isRepair ? 'repair' : 'installed', files: FILES },
    timeout: 12_000,
  })
  if (!error) return null
  if (error.killed) return 1460
  return typeof error.code === 'number' ? error.code : 5
}

/** Whether a repair has failed because the installation's folder is unsafe. Only a new installation helps then. */
export function isInstallPathFailure({
  ok,
  cancelled,
  timedOut,
  errorCode,
  exitCode,
}: RepairResult): boolean {
  const code = errorCode ?? exitCode
  return (
    !ok && !cancelled && !timedOut && Number.isInteger(code) && Number(code) >= 61001 && Number(code) <= 61005
  )
}
