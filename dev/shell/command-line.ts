import type { CommandLine } from 'electron'
import { complete } from './missing'

const switches = new Map<string, string>()
for (const argument of process.argv.slice(1)) {
  const [, name, value = ''] = /^--([^=]+)(?:=(.*))?$/s.exec(argument) ?? []
  if (name) switches.set(name, value)
}

/** The switches of this process. Those that the application adds don't reach the browser. */
export const commandLine = complete('app.commandLine', {
  hasSwitch: (name: string) => switches.has(name),
  getSwitchValue: (name: string) => switches.get(name) ?? '',
  appendSwitch: (name: string, value = '') => void switches.set(name, value),
  removeSwitch: (name: string) => void switches.delete(name),
} satisfies Pick<CommandLine, 'hasSwitch' | 'getSwitchValue' | 'appendSwitch' | 'removeSwitch'>)
