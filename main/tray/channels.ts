import type { ShellState, TrayState } from '../../bridge'
import type { IpcRegistry } from '../ipc/registry'
import { normaliseShellState, normaliseTrayState } from './model'

/** Receives the page's messages for the tray. Other parts use them, too, such as the application's menu. */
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
