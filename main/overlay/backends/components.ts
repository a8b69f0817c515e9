import path from 'node:path'

/** The path of a program in the resource directory. */
export const componentPath = (
  resourceDir: string,
  platform: NodeJS.Platform,
  name: 'vostrala-netcore' | 'vostrala-netcli' | 'vostrala-helper',
) => path.join(resourceDir, platform === 'win32' ? `${name}.exe` : name)
