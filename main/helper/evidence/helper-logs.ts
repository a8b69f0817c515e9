/*
 * Works out log file locations from the platform, the environment and the home folder, without
 * touching the disk. The development override is tested first and wins on any platform.
 */
import path from 'node:path'

export interface HelperLogPaths {
  helper: string
  netcore: string
  install?: string
  install_state?: string
  helper_crash?: string
}

interface Machine {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  home: string
}

/** Where the helper service and the net core write their logs. */
export function helperLogPaths({ platform, env, home }: Machine): HelperLogPaths {
  const developed = env.VSL_DEV_HELPER_LOG_PATH
  // The netcore log is expected beside the overridden file: /tmp/a.log gives /tmp/netcore.log.
  if (developed) return { helper: developed, netcore: path.join(path.dirname(developed), 'netcore.log') }
  if (platform === 'darwin')
    return { helper: '/var/log/vostrala-helper.log', netcore: '/var/log/vostrala-netcore.log' }
  if (platform === 'win32') {
    // With `||`, an empty variable falls back just like an unset one.
    const data = env.ProgramData || `${env.SystemDrive || 'C:'}\\ProgramData`
    // path.win32 joins with backslashes even when the code runs on another system.
    const file = (name: string) => path.win32.join(data, 'Vostrala', 'Logs', name)
    return {
      helper: file('helper.log'),
      netcore: file('netcore.log'),
      install: file('install.log'),
      install_state: file('install-state.json'),
      helper_crash: file('helper-crash.log'),
    }
  }
  const folder = path.join(env.XDG_CACHE_HOME || path.join(home, '.cache'), 'vostrala', 'logs')
  return { helper: path.join(folder, 'helper.log'), netcore: path.join(folder, 'netcore.log') }
}
