/*
 * Starts the diagnostics with the facts and services of this client, stops them at `will-quit` and
 * opens their channels to the pages. Events of pages, windows and the power supply all end in
 * `roomOverlay.diagnosticEvent`. Records about voice take a separate path into a trace of their
 * own. The started diagnostics are returned because other channels build on them.
 */
import path from 'node:path'
import { site } from '@vostrala/site'
import * as electron from 'electron'
import type { RendererDiagnosticEvent } from '../../bridge'
import {
  createSenderLimit,
  createVoiceTrace,
  sanitizeDiagnosticEvent,
  serveDiagnosticsChannels,
  serveStewardChannels,
  startDiagnostics,
  watchWindowsAndPower,
} from '../diagnostics'
import { isRecord } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import { buildInfo } from '../runtime/build-info'
import { clientResources, mainScript } from '../runtime/paths'
import type { Services } from './services'

const { app, BrowserWindow } = electron
const { platform } = process

/** Records events of the pages, the windows and the power supply, for a later diagnosis of the room network. */
function serveDiagnosticEvents(registry: IpcRegistry, { overlays: { roomOverlay } }: Services) {
  const limit = createSenderLimit()
  registry.on('app:diagnostic-event', {
    from: 'window',
    // The event is only checked in `run`, by `sanitizeDiagnosticEvent`, so that `limit` counts invalid events, too.
    read: (event) => [event as RendererDiagnosticEvent],
    run: ([event], { id }) => {
      // `admits` comes first, so an event over the limit isn't even examined. If either check
      // fails, `clean` is falsy and the event is dropped without an error. The events of
      // `watchWindowsAndPower` below arise in this process and skip both checks.
      const clean = limit.admits(id) && sanitizeDiagnosticEvent(event)
      if (clean) roomOverlay.diagnosticEvent(clean.kind, clean.fields)
    },
  })
  watchWindowsAndPower(
    { app, windows: () => BrowserWindow.getAllWindows(), power: electron.powerMonitor },
    (kind, fields) => roomOverlay.diagnosticEvent(kind, fields),
  )
}

function serveVoiceTrace(registry: IpcRegistry) {
  const isShared = platform !== 'win32'
  // Outside Windows the folder is `/tmp`, which all users of the computer share. `isShared` tells
  // the trace about that.
  const folder = isShared ? '/tmp' : app.getPath('temp')
  const voiceTrace = createVoiceTrace({ folder, isShared, pid: process.pid })
  voiceTrace.start()
  registry.on('app:voice-trace', {
    from: 'window',
    // Unlike a diagnostic event, a value of the wrong shape is already refused here, so `run`
    // receives only records.
    read: (record) => (isRecord(record) ? [record] : refuse('记录不合法')),
    run: ([record]) => voiceTrace.record(record),
  })
}

/** Starts the diagnostics services on this client and opens their channels. */
export function serveDiagnostics(registry: IpcRegistry, services: Services) {
  const { helper, overlays } = services
  const diagnostics = startDiagnostics({
    facts: {
      version: app.getVersion(),
      build: buildInfo,
      clientResourceDir: clientResources(app.isPackaged),
      appArchive: app.isPackaged ? path.join(process.resourcesPath, 'app.asar') : mainScript,
      apiOrigin: site.apiOrigin,
    },
    platform,
    env: process.env,
    isPackaged: app.isPackaged,
    userData: app.getPath('userData'),
    preferences: services.preferences,
    accountCacheFolder: services.caches.accountCacheFolder,
    identity: services.identity,
    helper,
    overlays,
    runHelperRepair: overlays.runHelperRepair,
    overlayInfo: services.overlayInfo,
    games: () => services.catalog.getCatalog().games,
    trayRoomId: services.seat.trayRoomId,
    isQuitting: services.windows.isQuitting,
    fetch: (url, init) => electron.net.fetch(url, init),
    // Electron offers `defaultSession` only once the app is ready. The wrapper looks it up at each
    // call and not while the options are built.
    resolveProxy: (url) => electron.session.defaultSession.resolveProxy(url),
    processMetrics: () => app.getAppMetrics(),
    // These traces share their channel with those that `roomOverlay` emits, so pages receive both
    // in the same way.
    onGameTrace: (trace) => registry.broadcastToWindows('overlay:trace', trace),
  })
  app.on('will-quit', diagnostics.stop)
  serveDiagnosticsChannels(registry, diagnostics)
  serveStewardChannels(registry, diagnostics.stewardRepair)
  serveDiagnosticEvents(registry, services)
  serveVoiceTrace(registry)
  return diagnostics
}
