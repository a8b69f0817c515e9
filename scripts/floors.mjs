// The linter's rule that a folder may only import from lower floors. Plain JavaScript, which the linter can load.
import path from 'node:path'
import { fileURLToPath } from 'node:url'

/** The floors of each side, from top to bottom. Folders in the same line are on the same floor. */
const floors = {
  renderer: [
    ['app'],
    ['tours'],
    ['profile'],
    ['clubs'],
    ['rooms'],
    ['chat', 'membership'],
    ['voice', 'login', 'diagnostics'],
    ['people', 'seat', 'navigation', 'notification-card', 'voice-widget'],
    ['ui'],
    ['core', 'teaching'],
  ],
  main: [
    ['app'],
    ['diagnostics'],
    ['overlay', 'identity', 'catalog', 'panels', 'games', 'tray', 'window', 'notifications', 'voice'],
    ['helper', 'preferences', 'images', 'links', 'caches', 'errors', 'updates', 'capture', 'session'],
    ['ipc'],
    ['runtime', 'system'],
  ],
}

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))

/** Returns the place of a path, or null outside both sides. `floor` is 0 at the top, or -1 for an unlisted folder. */
function placeOf(file) {
  const [side, folder] = path.relative(root, file).split(path.sep)
  if (!Object.hasOwn(floors, side)) return null
  return { side, folder, floor: floors[side].findIndex((folders) => folders.includes(folder)) }
}

const unlisted = ({ side, folder }) => `${side}/${folder} is on no floor: add it to scripts/floors.mjs.`

function complaint(from, to) {
  if (to?.side !== from.side || to.folder === from.folder || to.floor > from.floor) return null
  if (to.floor < 0) return unlisted(to)
  const where = to.floor === from.floor ? 'on the same floor as' : 'above'
  return `${to.folder}/ is ${where} ${from.folder}/: move the shared piece down, or hand it in.`
}

const downwardImports = {
  create(context) {
    const from = placeOf(context.filename)
    if (!from) return {}
    if (from.floor < 0) return { Program: (node) => context.report({ node, message: unlisted(from) }) }

    function check({ source }) {
      if (typeof source?.value !== 'string' || !source.value.startsWith('.')) return
      const message = complaint(from, placeOf(path.resolve(context.filename, '..', source.value)))
      if (message) context.report({ node: source, message })
    }
    return {
      ImportDeclaration: check,
      ImportExpression: check,
      ExportAllDeclaration: check,
      ExportNamedDeclaration: check,
    }
  },
}

export default { meta: { name: 'floors' }, rules: { 'downward-imports': downwardImports } }
