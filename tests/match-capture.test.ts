/*
 * Records a match from the choice of a window to the packets at the media server, and checks that
 * nothing goes on capturing afterwards. Each test begins with `startRecording` and then compares
 * the card in the page, the publishers on the platform and the tracks that the page has captured.
 * All tests share one client and must run in order, because the releases add up and the last test
 * dismisses the room.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startClient, type Client } from './client'

/** The code of an event's room, which is bound to a match that hasn't ended. */
const MATCH_ROOM = 'BSFBJ3'

let client: Client
let page: Page

const card = () => page.getByRole('region', { name: '比赛录像' })
const publishers = () =>
  client.platform.controls.media.members().filter(({ channel }) => channel.startsWith('match-'))
/**
 * Gives 0 while nobody publishes or the track is missing, so a test can poll it before the stream
 * has begun.
 */
const packets = (wanted: string) => publishers()[0]?.tracks.find(({ kind }) => kind === wanted)?.packets ?? 0
const videoPackets = () => packets('video')
/**
 * Counts the successful stops since the client started, not since the current test began.
 */
const releases = () =>
  client.platform.controls.requests.filter(
    ({ path, status }) => /^\/media\/publishers\/\d+\/stop$/.test(path) && status === 200,
  )
/**
 * The code is passed as a string because `captured` exists only in the page, where `beforeAll`
 * puts it.
 */
const liveTracks = () =>
  page.evaluate<number>('captured.filter((track) => track.readyState === "live").length')

declare global {
  var listWindows: () => void
}

/** Delays the system's list of windows until `listWindows` is called in the main process. */
const holdWindowList = () =>
  client.evaluate(({ desktopCapturer }) => {
    const { getSources } = desktopCapturer
    // The promise's executor runs at once, so `listWindows` is set before this call returns. Each
    // recording wraps `getSources` again. The promises of the earlier wrappers are resolved by
    // then, so only the newest one holds the list back.
    const released = new Promise<void>((resolve) => (globalThis.listWindows = resolve))
    desktopCapturer.getSources = (options) => released.then(() => getSources(options))
  })

async function startRecording({ sound = false } = {}) {
  await holdWindowList()
  const start = card().getByRole('button', { name: '开始录像' })
  await start.click()
  // The busy state is certain to be seen only because the list of windows is still held back. It
  // is released on the next line.
  await start.and(page.locator('[aria-busy=true]')).waitFor()
  await client.evaluate(() => globalThis.listWindows())
  await card().getByRole('radio').first().check()
  if (sound) await card().getByRole('checkbox').check()
  await card().getByRole('button', { name: '开始推流' }).click()
}

beforeAll(async () => {
  // The client runs as on Windows, where the system's sound can be captured.
  client = await startClient({ withHelper: true, platform: 'win32' })
  page = await client.signIn()
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.evaluate((code) => {
    const captured: MediaStreamTrack[] = []
    const devices = navigator.mediaDevices
    // `getDisplayMedia` fails when it is called without its object, hence `bind`.
    const capture = devices.getDisplayMedia.bind(devices)
    devices.getDisplayMedia = async (options) => {
      const stream = await capture(options)
      // The tracks are noted before the client gets the stream, so they can still be checked after
      // the client has dropped them.
      captured.push(...stream.getTracks())
      return stream
    }
    Object.assign(window, { captured })
    location.hash = `/join/${code}`
  }, MATCH_ROOM)
})
afterAll(() => client.stop())

test('a refused recording says why and keeps no picture', async () => {
  client.platform.controls.next.fail('POST /matches/{id}/media/start', {
    status: 409,
    message: '录像席位已满',
  })
  await startRecording()
  await card().getByText('申请录像失败：录像席位已满').waitFor()
  // One track was captured and none is live. The 1 matters: without it, the 0 would also hold if
  // the capture had never begun.
  expect([await page.evaluate('captured.length'), await liveTracks()]).toEqual([1, 0])
})

test('the picture reaches the media server, is recorded, and stops', async () => {
  await startRecording()
  await card().getByText('服务端正在录制').waitFor()
  // Packets may have arrived already, so only a rise above this count shows that the picture keeps
  // flowing.
  const before = videoPackets()
  await expect.poll(videoPackets).toBeGreaterThan(before)

  await card().getByRole('button', { name: '停止推流' }).click()
  await card().getByRole('button', { name: '开始录像' }).waitFor()
  await expect.poll(publishers).toEqual([])
  expect([await liveTracks(), releases().length, await card().getByRole('alert').count()]).toEqual([0, 1, 0])
})

test('losing the seat ends a running recording, its sound too', async () => {
  await startRecording({ sound: true })
  await expect.poll(() => packets('audio')).toBeGreaterThan(0)
  await expect.poll(videoPackets).toBeGreaterThan(0)
  const { teammates } = client.platform.controls
  teammates.dismiss(teammates.roomOf(client.platform.accounts[0]!.userId)!)
  // The refused recording released nothing, the previous test released one publisher and this one
  // adds another, which makes 2. Nobody presses the stop button here.
  await expect.poll(() => [publishers().length, releases().length]).toEqual([0, 2])
  expect(await liveTracks()).toBe(0)
})
