/*
 * Finds out how a game can be started on this machine and starts it. `findLaunch` makes the
 * decision and returns a state, with a start function if there is a way. Probing hands out the
 * state, launching also runs the function, and picking or clearing a program changes the
 * preferences and then probes again, so the caller gets the new state in the same reply.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import type { CatalogGame } from '@vostrala/api/records/catalog'
import type { App, BrowserWindow, Dialog, FileFilter, OpenDialogOptions, Shell } from 'electron'
import type { CatalogCache, GameLaunchReply, GameLaunchState } from '../../bridge'
import { refuse } from '../ipc/registry'
import type { PreferencesStore } from '../preferences'
import { startProgram, type Spawn } from './start-program'

interface Deps {
  electron: {
    app: Pick<App, 'getApplicationNameForProtocol'>
    dialog: Pick<Dialog, 'showOpenDialog'>
    shell: Pick<Shell, 'openExternal' | 'openPath'>
  }
  platform: NodeJS.Platform
  spawn: Spawn
  catalog: { getCatalog: () => Pick<CatalogCache, 'games'> }
  preferences: Pick<PreferencesStore, 'getPreferences' | 'savePreferences'>
}

export type GameLauncher = ReturnType<typeof createGameLauncher>

/**
 * Systems without an entry don't reach the dialog, since `findGame` returns nothing for them.
 */
const programFilters: Partial<Record<NodeJS.Platform, FileFilter[]>> = {
  win32: [{ name: '游戏程序', extensions: ['exe'] }],
  darwin: [{ name: '游戏程序', extensions: ['app'] }],
}

const steamLaunchUrl = (appId: number | null) =>
  appId !== null && appId > 0 ? `steam://launch/${appId}/dialog` : null

/** Starts a room's game: the program that the user picked for it, else through Steam. */
export function createGameLauncher({ electron, platform, spawn, catalog, preferences }: Deps) {
  const { app, dialog, shell } = electron

  function isSteamAvailable() {
    try {
      // Electron returns an empty string if no application handles the protocol of the URL.
      return app.getApplicationNameForProtocol('steam://launch/480/dialog') !== ''
    } catch {
      // An error counts as no Steam, so that a probe still gets an answer.
      return false
    }
  }

  /** Returns the game if it can start here. Always looks again: games, programs and Steam may change at any time. */
  function findGame(code: string): CatalogGame | undefined {
    const game = catalog.getCatalog().games.find((entry) => entry.code === code)
    const canLaunchHere =
      (platform === 'win32' && game?.launch_win) || (platform === 'darwin' && game?.launch_mac)
    return canLaunchHere ? game : undefined
  }

  function savedGamePath(code: string): string | null {
    const saved = preferences.getPreferences().gamePaths[code]
    // A path whose file is gone is ignored but stays in the preferences. It counts again once the
    // file is back, for example on a drive that was unplugged.
    return saved && existsSync(saved) ? saved : null
  }

  /** Returns the folder where the picked program is or was. The dialog opens there, not inside a macOS app bundle. */
  function pickedFolder(code: string): string | undefined {
    // Without a pick, `dirname('')` returns `.`, which isn't absolute, so the dialog gets no
    // default path.
    const folder = path.dirname(preferences.getPreferences().gamePaths[code] ?? '')
    return path.isAbsolute(folder) && existsSync(folder) ? folder : undefined
  }

  async function startPicked(program: string) {
    try {
      await startProgram(program, { platform, spawn, shell })
    } catch (error) {
      // The page is told only that the start failed, so the cause has to be logged here.
      console.warn('启动游戏失败', error)
      refuse('游戏没能启动，再试一次')
    }
  }

  /** Returns how the game can be started here, and the function that starts it if there is a way. */
  function findLaunch(code: string): { state: GameLaunchState; start?: () => Promise<void> } {
    const game = findGame(code)
    if (!game) return { state: { state: 'unsupported' } }
    const steamUrl = steamLaunchUrl(game.steam_app_id)
    const steamAvailable = steamUrl !== null && isSteamAvailable()
    const program = savedGamePath(code)
    if (program)
      return { state: { state: 'ready', via: 'path', steamAvailable }, start: () => startPicked(program) }
    // This check comes before the one for `steamAvailable`, which is also false without an id. In
    // the other order, a game that isn't on Steam would report `no-steam`.
    if (!steamUrl) return { state: { state: 'needs-pick' } }
    if (!steamAvailable) return { state: { state: 'no-steam' } }
    return { state: { state: 'ready', via: 'steam' }, start: () => shell.openExternal(steamUrl) }
  }

  const probeGame = (code: string) => findLaunch(code).state

  return {
    probeGame,

    async launchGame(code: string): Promise<GameLaunchReply> {
      const { state: reason, start } = findLaunch(code)
      // Having no way to start is a normal reply with its reason, while a start that fails
      // rejects.
      if (!start) return { ok: false, reason }
      await start()
      return { ok: true }
    },

    /** Asks the user to pick the program that starts the game. */
    async pickGame(code: string, parent: BrowserWindow | null): Promise<GameLaunchState> {
      const game = findGame(code)
      if (!game) return { state: 'unsupported' }
      const options: OpenDialogOptions = {
        title: `选择《${game.name}》的启动程序`,
        properties: ['openFile'],
        filters: programFilters[platform],
        defaultPath: pickedFolder(code),
      }
      const { canceled, filePaths } = await (parent
        ? dialog.showOpenDialog(parent, options)
        : dialog.showOpenDialog(options))
      const [program] = filePaths
      if (!canceled && program) {
        // Read after the dialog has closed, because another pick may have been saved while it was
        // open. The other entries are copied, since the saved map replaces the old one.
        const { gamePaths } = preferences.getPreferences()
        preferences.savePreferences({ gamePaths: { ...gamePaths, [code]: program } })
      }
      // This also runs after a cancel, when an earlier pick still counts.
      return probeGame(code)
    },

    clearGamePick(code: string): GameLaunchState {
      // The rest pattern copies all entries but this one and leaves the stored object unchanged.
      const { [code]: _removed, ...gamePaths } = preferences.getPreferences().gamePaths
      preferences.savePreferences({ gamePaths })
      return probeGame(code)
    },
  }
}
