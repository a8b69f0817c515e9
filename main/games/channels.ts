/*
 * Connects the game channels to the launcher, with `readCode` checking the argument before a
 * launcher method gets it.
 */
import { isText } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import type { GameLauncher } from './launcher'

/**
 * Returns a tuple because `run` destructures its arguments from one.
 */
const readCode = (code: unknown): [string] => [isText(code) ? code : refuse('缺少游戏标识')]

export function serveGames(registry: IpcRegistry, games: GameLauncher) {
  registry.handle('games:probe', { from: 'anyone', read: readCode, run: ([code]) => games.probeGame(code) })
  registry.handle('games:launch', { from: 'anyone', read: readCode, run: ([code]) => games.launchGame(code) })
  registry.handle('games:pick', {
    from: 'anyone',
    read: readCode,
    // The window from the call's context becomes the parent of the file dialog.
    run: ([code], { window }) => games.pickGame(code, window),
  })
  registry.handle('games:clear-pick', {
    from: 'anyone',
    read: readCode,
    run: ([code]) => games.clearGamePick(code),
  })
}
