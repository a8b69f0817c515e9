import path from 'node:path'

/** A program that lies beside the net core in the resource directory. */
export const componentPath = (
  resourceDir: string,
  platform: NodeJS.Platform,
  name: 'vostrala-netcore' | 'vostrala-netcli' | 'vostrala-helper',
) => path.join(resourceDir, platform === 'win32' ? `${name}.exe` : name)
