/*
 * Tests the game launcher through its IPC channels, with real files in a temporary folder and
 * fakes for Electron. `machine` builds a launcher for a chosen system and returns the function
 * that calls a channel. `steam` and `gamePaths` hold the state of that machine and are read at
 * each call, so a test can change them between two calls. `beforeEach` sets them back.
 */
import { spawn, type ChildProcess, type SpawnOptions } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { registryWithPages } from '../ipc/pages.fixture'
import { createGameLauncher, serveGames } from './index'

/**
 * 730 gives a Steam URL, while null and 0 must both count as no Steam version. `convoy` is the one
 * game that doesn't run on a Mac.
 */
const games = [
  { code: 'blocks', name: '方块纪元', launch_win: true, launch_mac: true, steam_app_id: null },
  { code: 'isles', name: '群岛争霸', launch_win: true, launch_mac: true, steam_app_id: 730 },
  { code: 'convoy', name: '末日车队', launch_win: true, launch_mac: false, steam_app_id: 0 },
]

let folder: string
let program: string
let steam: string
let gamePaths: Record<string, string>
let window: unknown
const showOpenDialog = vi.fn()
const openExternal = vi.fn(async () => {})
const openPath = vi.fn<(file: string) => Promise<string>>()

beforeEach(() => {
  // Also drops replies queued with `mockResolvedValueOnce`, so that none is left for the next
  // test.
  vi.resetAllMocks()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  folder = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'vostrala-games-')))
  program = path.join(folder, 'game.exe')
  writeFileSync(program, '')
  steam = 'Steam'
  gamePaths = {}
})
afterEach(() => rmSync(folder, { recursive: true }))

/** Returns a function that calls the game channels as a page would, on a machine with this system. */
function machine(platform: NodeJS.Platform = 'win32', run: unknown = spawn) {
  const launcher = createGameLauncher({
    electron: {
      app: { getApplicationNameForProtocol: () => steam },
      dialog: { showOpenDialog },
      shell: { openExternal, openPath },
    },
    platform,
    spawn: run as typeof spawn,
    catalog: { getCatalog: () => ({ games }) as never },
    preferences: {
      getPreferences: () => ({ gamePaths }) as never,
      // The patch replaces the whole map, as the launcher passes it. If the launcher saved only
      // the changed entry, the other picks would be lost here and the test of `games:clear-pick`
      // would fail.
      savePreferences: (patch) => (gamePaths = patch.gamePaths!) as never,
    },
  })
  const { registry, pages, ask } = registryWithPages()
  window = pages.main.window
  serveGames(registry, launcher)
  return ask
}

const unsupported = { state: 'unsupported' }
const needsPick = { state: 'needs-pick' }
const bySteam = { state: 'ready', via: 'steam' }
const byPath = (steamAvailable: boolean) => ({ state: 'ready', via: 'path', steamAvailable })

// The state depends on the system first and on Steam second: `convoy` asks for a pick on Windows
// because its id is 0, but on a Mac it is unsupported whatever its id.
test.each([
  ['a Steam game', 'isles', 'win32', bySteam],
  ['a game of its own', 'blocks', 'win32', needsPick],
  ['a game with an impossible Steam id', 'convoy', 'win32', needsPick],
  ['a game for Windows alone', 'convoy', 'darwin', unsupported],
  ['another system', 'isles', 'linux', unsupported],
  ['a game that nobody knows', 'chess', 'win32', unsupported],
] as const)('%s', async (_case, code, platform, state) => {
  expect(await machine(platform)('games:probe', code)).toEqual(state)
})

test('a picked program wins over Steam until it is given up or gone', async () => {
  const call = machine()
  showOpenDialog.mockResolvedValueOnce({ canceled: false, filePaths: [program] })
  expect(await call('games:pick', 'isles')).toEqual(byPath(true))
  expect(showOpenDialog).toHaveBeenLastCalledWith(window, {
    title: '选择《群岛争霸》的启动程序',
    properties: ['openFile'],
    filters: [{ name: '游戏程序', extensions: ['exe'] }],
  })
  // Without an application for the protocol the pick still works, and only `steamAvailable`
  // changes.
  steam = ''
  expect(await call('games:probe', 'isles')).toEqual(byPath(false))
  // The saved path stays, but its file is gone, so the launcher turns to Steam, which is missing
  // as well. The call resolves with the reason and doesn't reject.
  rmSync(program)
  expect(await call('games:launch', 'isles')).toEqual({ ok: false, reason: { state: 'no-steam' } })
  steam = 'Steam'
  // A second entry shows that clearing one pick keeps the others.
  gamePaths.blocks = folder
  expect(await call('games:clear-pick', 'isles')).toEqual(bySteam)
  expect(gamePaths).toEqual({ blocks: folder })
})

// `game.exe` exists, `gone.exe` is missing from a folder that exists, and `gone/game.exe` lacks
// even its folder, so the dialog gets no default path.
test.each([
  ['where the chosen program lies', 'game.exe', true],
  ['there although that is gone', 'gone.exe', true],
  ['nowhere in particular when its folder is gone too', 'gone/game.exe', false],
])('the picker opens %s', async (_case, name, isThere) => {
  gamePaths.isles = path.join(folder, name)
  showOpenDialog.mockResolvedValueOnce({ canceled: true, filePaths: [] })
  await machine()('games:pick', 'isles')
  expect(showOpenDialog.mock.lastCall![1].defaultPath).toBe(isThere ? folder : undefined)
})

test('a cancelled dialog changes nothing; a game that cannot run here opens none', async () => {
  showOpenDialog.mockResolvedValueOnce({ canceled: true, filePaths: [] })
  expect(await machine()('games:pick', 'blocks')).toEqual(needsPick)
  expect(gamePaths).toEqual({})
  expect(await machine('darwin')('games:pick', 'convoy')).toEqual(unsupported)
  // The one call comes from `blocks`. For `convoy` on a Mac, the launcher returns before it opens
  // a dialog.
  expect(showOpenDialog).toHaveBeenCalledOnce()
})

test('Steam is asked to start its game', async () => {
  expect(await machine()('games:launch', 'isles')).toEqual({ ok: true })
  expect(openExternal).toHaveBeenCalledWith('steam://launch/730/dialog')
})

test('a game starts in its own folder, without arguments', async () => {
  gamePaths.blocks = program
  // The script writes to a relative path, so the file lands in `folder` only if the child was
  // started there. Its content, `[]`, proves that no arguments were passed.
  writeFileSync(program, `require('fs').writeFileSync('arguments', JSON.stringify(process.argv.slice(2)))`)
  let game!: ChildProcess
  // The game is a script, run by Node.js: no other program runs on every system.
  const run = (file: string, args: string[], options: SpawnOptions) =>
    (game = spawn(process.execPath, [file, ...args], options))
  expect(await machine('win32', run)('games:launch', 'blocks')).toEqual({ ok: true })
  // The launch resolves as soon as the child has spawned, which is before the script has written
  // its file.
  await once(game, 'exit')
  expect(readFileSync(path.join(folder, 'arguments'), 'utf8')).toBe('[]')
})

const notStarted = '游戏没能启动，再试一次'

// A program is handed to `openPath` only on Windows, with a name ending in `.exe` in either case,
// and after EACCES. Each of the last three rows breaks one of these conditions. The odd name in
// the first row must arrive unchanged.
test.each([
  ['needs administrator rights and gets them', 'win32', 'A & B %OS%.EXE', 'EACCES', '', true, { ok: true }],
  ['is refused them by the user', 'win32', 'game.exe', 'EACCES', 'Failed to open path', true, notStarted],
  ['is damaged', 'win32', 'game.exe', 'EFTYPE', '', false, notStarted],
  ['is no program', 'win32', 'game.exe.bat', 'EACCES', '', false, notStarted],
  ['may not be run on a Mac', 'darwin', 'game.exe', 'EACCES', '', false, notStarted],
] as const)('a game that %s', async (_case, platform, name, code, shellSays, isHandedOver, outcome) => {
  gamePaths.blocks = path.join(folder, name)
  writeFileSync(gamePaths.blocks, '')
  openPath.mockResolvedValue(shellSays)
  const refuse = () => {
    const child = Object.assign(new EventEmitter(), { unref() {} })
    // The error is emitted in a later turn. Emitted at once, it would find no listener yet and be
    // thrown inside `spawn`.
    setImmediate(() => child.emit('error', Object.assign(new Error(`spawn ${code}`), { code })))
    return child
  }
  // A failed launch rejects, so its message is caught and compared in the same way as a successful
  // reply.
  const reply = await machine(platform, refuse)('games:launch', 'blocks').catch(({ message }) => message)
  expect(reply).toEqual(outcome)
  expect(openPath.mock.calls).toEqual(isHandedOver ? [[gamePaths.blocks]] : [])
})

test.each([
  ['came up', 0, { ok: true }],
  ['did not come up', 1, notStarted],
])('the system says of an app bundle that it %s', async (_case, code, outcome) => {
  gamePaths.blocks = `${folder}/Blocks.app`
  writeFileSync(gamePaths.blocks, '')
  const open = vi.fn(() => {
    const child = Object.assign(new EventEmitter(), { unref() {} })
    // `spawn` comes one turn before `exit`, so a launcher that took the start of `open` for the
    // start of the game would wrongly succeed in the second row.
    setImmediate(() => {
      child.emit('spawn')
      setImmediate(() => child.emit('exit', code))
    })
    return child
  })
  const reply = await machine('darwin', open)('games:launch', 'blocks').catch(({ message }) => message)
  expect(reply).toEqual(outcome)
  expect(open).toHaveBeenCalledWith('/usr/bin/open', ['-a', gamePaths.blocks], expect.anything())
})

test('a game without a code', async () => {
  // 5 isn't text, so each channel has to refuse it while reading the arguments.
  for (const channel of ['games:probe', 'games:launch', 'games:pick', 'games:clear-pick'] as const)
    await expect(machine()(channel, 5)).rejects.toThrow(new Error('缺少游戏标识'))
})
