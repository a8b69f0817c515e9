/*
 * Tests the capture permission with a fake window, source list and clock. `captureWith` resets the
 * shared `now` and `open`, which a test then changes to let time pass or close the game. `request`
 * plays the shell's part and resolves with the handler's answer, where null means refused.
 */
import type { BrowserWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import { createMatchCapture } from './match-capture'

/**
 * The handler compares frames by identity, so this one object has to be both the window's frame
 * and the requesting one.
 */
const mainFrame = {}
const game = { id: 'window:7:0', name: '游戏' }
let now = 0
let open = [game]

function captureWith(audioSupported = true) {
  now = 0
  open = [game]
  const capture = createMatchCapture({
    desktopCapturer: { getSources: async () => open } as never,
    mainWindow: () => ({ webContents: { mainFrame } }) as unknown as BrowserWindow,
    audioSupported,
    now: () => now,
  })
  const request = (frame: unknown = mainFrame, audioRequested = false) =>
    new Promise((answer) =>
      capture.matchCaptureRequestHandler(
        { frame, videoRequested: true, audioRequested } as never,
        answer as never,
      ),
    )
  return { capture, request }
}

test('the chosen window is granted once, and only to the main frame, for half a minute', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { capture, request } = captureWith()
  expect(await request()).toBeNull()

  await capture.armMatchCaptureSource(game.id, true)
  expect(await request(mainFrame, true)).toEqual({ video: game, audio: 'loopback' })
  expect(await request()).toBeNull()

  // Each request uses up the choice, even a refused one, so every case below has to choose again.
  await capture.armMatchCaptureSource(game.id, false)
  expect(await request({})).toBeNull()
  await capture.armMatchCaptureSource(game.id, false)
  expect(await request(mainFrame, true)).toBeNull()
  await capture.armMatchCaptureSource(game.id, false)
  // The choice was made at 0 and is valid up to and including 30000.
  now = 30_001
  expect([capture.isMatchCaptureArmed(), await request()]).toEqual([false, null])
  await capture.armMatchCaptureSource(game.id, false)
  // The game closes between the choice and the request.
  open = []
  expect(await request()).toBeNull()
})

test.each([
  ['camera:1', false, '采集来源无效'],
  ['window:8:0', false, '采集来源已经关闭'],
  [game.id, true, '当前系统暂不支持采集游戏声音'],
])('choosing %s (sound: %s) is refused', async (id, audio, sentence) => {
  await expect(captureWith(false).capture.armMatchCaptureSource(id, audio)).rejects.toThrow(sentence)
})
