/*
 * Connects pages to the key poller. A page's first `voice-key:configure` creates a poller for it,
 * which pushes states back to that page until the page goes away, loads another document or the
 * client quits. Suspend and lock events pause every poller at once through a shared set of
 * reasons.
 */
import type { App, PowerMonitor, Shell, WebContents } from 'electron'
import { isVoiceKeyCode } from '../../bridge/records/voice-keys'
import { refuse, type IpcRegistry } from '../ipc/registry'
import { createVoiceKeyPoller, type VoiceKeyPoller } from './key-poller'
import type { KeyStateReader } from './key-reader'

const INPUT_MONITORING = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ListenEvent'

interface Deps {
  platform: NodeJS.Platform
  reader: KeyStateReader
  app: Pick<App, 'on'>
  powerMonitor: Pick<PowerMonitor, 'on'>
  openExternal: Shell['openExternal']
}

/** Serves push-to-talk. Each page is told about the one key that it has named, and about no other key. */
export function registerVoiceKeyHandlers(registry: IpcRegistry, deps: Deps) {
  const { platform, reader, app, powerMonitor } = deps
  const senders = new Map<number, { poller: VoiceKeyPoller; remove(): void }>()
  // Suspend and lock can overlap, so each is kept by name. After lock, suspend and resume, `lock`
  // is still in the set and the pollers stay paused.
  const pauseReasons = new Set<'suspend' | 'lock'>()

  function addPoller(contents: WebContents): VoiceKeyPoller {
    const { id } = contents
    const poller = createVoiceKeyPoller(reader, (state) => registry.push(contents, 'voice-key:state', state))
    // Undoes all that `addPoller` set up. The entry must leave the map, so that a later
    // `configure` from the same contents gets a fresh poller with its own listeners.
    function remove() {
      senders.delete(id)
      poller.stop()
      contents.off('destroyed', remove)
      contents.off('render-process-gone', remove)
      contents.off('did-start-navigation', onNavigation)
    }
    function onNavigation(event: { isMainFrame: boolean; isSameDocument: boolean }) {
      // A route change within the document and a load in an inner frame both leave the page alive,
      // so its key must go on working.
      if (event.isMainFrame && !event.isSameDocument) remove()
    }
    contents.on('destroyed', remove)
    contents.on('render-process-gone', remove)
    contents.on('did-start-navigation', onNavigation)
    senders.set(id, { poller, remove })
    // The events that filled the set are already past, so a poller created during a lock has to be
    // paused here.
    if (pauseReasons.size > 0) poller.pause(true)
    return poller
  }

  const setPause = (reason: 'suspend' | 'lock', isActive: boolean) => () => {
    if (isActive) pauseReasons.add(reason)
    else pauseReasons.delete(reason)
    for (const { poller } of senders.values()) poller.pause(pauseReasons.size > 0)
  }
  powerMonitor.on('suspend', setPause('suspend', true))
  powerMonitor.on('resume', setPause('suspend', false))
  powerMonitor.on('lock-screen', setPause('lock', true))
  powerMonitor.on('unlock-screen', setPause('lock', false))
  // `before-quit` would be too early: if the quit is cancelled after it, the user still needs the key.
  app.on('will-quit', () => senders.forEach(({ remove }) => remove()))

  const otherwise = () => refuse('无效的说话按键')
  registry.handle('voice-key:configure', {
    from: 'window',
    otherwise,
    read: (code) => (code === null || isVoiceKeyCode(code) ? [code] : otherwise()),
    // A page that names another key keeps its poller, and `configure` restarts it. So there is at
    // most one poller for each page.
    run: ([code], { id, contents }) => (senders.get(id)?.poller ?? addPoller(contents)).configure(code),
  })
  registry.handle('voice-key:request-access', {
    from: 'window',
    async run() {
      reader.requestAccess()
      // macOS asks the user only once. After a refusal, only the system's settings can allow it.
      if (platform === 'darwin' && reader.availability() === 'permission-required')
        await deps.openExternal(INPUT_MONITORING)
    },
  })
}
