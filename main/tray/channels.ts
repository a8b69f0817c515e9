import type { ShellState, TrayState } from '../../bridge'
import type { IpcRegistry } from '../ipc/registry'
import { normaliseShellState, normaliseTrayState } from './model'

/** What the page tells the tray; others follow the same news, such as the application's menu. */
export function serveTray(
  registry: IpcRegistry,
  changed: { tray: (state: TrayState) => void; shell: (state: ShellState) => void },
) {
  registry.on('tray:state', {
    from: 'window',
    read: (state) => [normaliseTrayState(state)],
    run: ([state]) => changed.tray(state),
  })
  registry.on('shell:set-state', {
    from: 'window',
    read: (state) => [normaliseShellState(state)],
    run: ([state]) => changed.shell(state),
  })
}
