import { spawn } from 'node:child_process'
import { copyFile, mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import type { MainWindowBridge, OverlayTrace } from '../bridge'
import { teammates } from '../dev/platform'
import { startClient, type Client } from './client'

/** The client looks for games every five seconds, and for a crash report some time after a game has ended. */
const patience = { timeout: 60_000 }

let client: Client
afterEach(() => client.stop())

/** Returns a function that starts a program with a game's name. The program does nothing, and ends with the test. */
async function installGame(name: string) {
  const program = path.join(client.folder, name)
  await copyFile('/bin/sleep', program)
  return () => {
    const game = spawn(program, ['600'])
    onTestFinished(() => void game.kill())
    return game
  }
}

test('a game that starts and crashes beside a room is noticed by the page, and reported', async () => {
  client = await startClient({ withHelper: true, platform: 'darwin' })
  const page = await client.signIn()
  const bridge = await page.evaluateHandle<MainWindowBridge>('vostrala')
  const traces = await bridge.evaluateHandle(({ overlay }) => {
    const heard: OverlayTrace[] = []
    overlay.onTrace((trace) => heard.push(trace))
    return heard
  })
  const heard = (pid?: number) =>
    traces.evaluate((all, pid) => all.filter(({ data }) => data.pid === pid), pid)
  const startGame = await installGame('blocks')
  const earlier = startGame()
  const room = client.platform.controls.teammates.createRoom(teammates[0]!.userId, { title: '矿洞专用' })
  await page.evaluate(`location.hash = '/lobby'`)
  await page.getByRole('article', { name: '矿洞专用' }).getByRole('link', { name: '加入' }).click()
  await page.getByRole('status').getByText('房间网络已建立').waitFor()

  // The client's first look finds games that may have started long before. They count as running, not as started.
  await expect.poll(() => heard(earlier.pid), patience).toMatchObject([{ kind: 'game.running' }])
  const game = startGame()
  await expect
    .poll(() => heard(game.pid), patience)
    .toMatchObject([{ kind: 'game.started', roomId: String(room.id) }])

  const reports = path.join(client.folder, 'Library/Logs/DiagnosticReports')
  await mkdir(reports, { recursive: true })
  await writeFile(path.join(reports, 'blocks-2026-03-05-201530.ips'), '')
  game.kill('SIGSEGV')
  await expect
    .poll(() => heard(game.pid), patience)
    .toMatchObject([{}, { kind: 'game.exited', data: { crash: { kind: 'crash' } } }])
  await expect
    .poll(() => client.platform.controls.diagnosticReports, patience)
    .toMatchObject([
      {
        description: '自动诊断：游戏退出异常',
        network_history: {
          game_crash_evidence: [{ signal: { room_id: String(room.id), data: { pid: game.pid } } }],
        },
      },
    ])
})
