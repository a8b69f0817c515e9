export { serveGames } from './channels'
export { createGameLauncher } from './launcher'
