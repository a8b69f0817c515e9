/*
 * Runs the capture store against fakes of the media client, the screen capture and the server's
 * publisher calls. The fakes record what is held, and `held` counts it in three places: live
 * tracks, open connections and open publishers. Most tests end with that count, because each way
 * out of a capture has to release all three. Promises that a test settles late put a stop, a new
 * start or a room change between two steps of the store.
 */
import { ApiError } from '@vostrala/api/error'
import type { MatchMediaStart, MatchMediaStatus } from '@vostrala/api/records/voice'
import { beforeEach, expect, test, vi } from 'vitest'
import { api } from '../../core/api'
import { resetAccountData } from '../../core/data'
import { NoAnswerError } from '../../core/request'
import { settle } from '../../login/as-user.fixture'
import { setActiveRoom } from '../../seat'
import { frameNotice } from '../../ui'
import { pending, useSignedInPage } from '../widgets/shown.fixture'
import { useMatchCapture } from '.'

const service = vi.hoisted(() => {
  const rooms: Room[] = []
  // With `reachable` set to false, `connect` fails like a service that can't be reached.
  const control = { reachable: true }
  class Room extends EventTarget {
    connected = false
    published: unknown[] = []
    localParticipant = {
      publishTrack: async (_track: unknown, options: unknown) => this.published.push(options),
    }
    on = this.addEventListener

    async connect() {
      // A failed connection is listed too, but `held` counts only those with `connected` set.
      rooms.push(this)
      this.connected = control.reachable
      if (this.connected) return
      // The real library does the same: it emits the event before it throws the error.
      this.dispatchEvent(new Event('disconnected'))
      throw new Error('no signal connection')
    }

    /**
     * Emits the event in either case: when the store disconnects, and when a test lets the service
     * hang up.
     */
    async disconnect() {
      this.connected = false
      this.dispatchEvent(new Event('disconnected'))
    }
  }
  return { Room, rooms, control }
})
vi.mock('livekit-client', () => ({
  Room: service.Room,
  RoomEvent: { Disconnected: 'disconnected' },
  Track: { Source: { ScreenShare: 'screen', ScreenShareAudio: 'screen-audio' } },
}))

/**
 * `stop` emits no `ended` event, as with a real track. A test that closes the window has to
 * dispatch the event itself.
 */
class FakeTrack extends EventTarget {
  readyState = 'live'
  stop = () => (this.readyState = 'ended')
}

let tracks: FakeTrack[]
let openPublishers: Set<number>
/**
 * Opens the publisher at the moment of the call, so a late answer also leaves one behind that must
 * be released.
 */
const grant = (publisher_id: number): MatchMediaStart => {
  openPublishers.add(publisher_id)
  return { publisher_id, grant: { url: 'wss://media', token: 'token' } }
}
/**
 * There is a sound track only if audio was requested. All tracks are also kept in `tracks`, so
 * that leaks show up in `held`.
 */
const display = async ({ audio }: { audio: boolean }) => {
  const [video, sound] = [[new FakeTrack()], audio ? [new FakeTrack()] : []]
  tracks.push(...video, ...sound)
  return { getTracks: () => [...video, ...sound], getVideoTracks: () => video, getAudioTracks: () => sound }
}
const getDisplayMedia = vi.fn(display)
const fullHouse = new ApiError(409, { error: { message: '录像席位已满' } })

useSignedInPage()
const capture = useMatchCapture()
const start = (audio = false) => capture.start(802, 5, 'window:1', audio)
/** Returns the numbers of live tracks, open connections, and publishers on the server. */
const held = () => [
  tracks.filter((track) => track.readyState === 'live').length,
  service.rooms.filter((room) => room.connected).length,
  openPublishers.size,
]

beforeEach(async () => {
  // Lets the rest of the previous test finish before the lists are replaced, so that it doesn't
  // end up in the new ones.
  await settle()
  tracks = []
  openPublishers = new Set()
  service.rooms.length = 0
  service.control.reachable = true
  const selectMatchCaptureSource = async (_id: string, audio: boolean) => ({ name: '群岛争霸', audio })
  vi.stubGlobal('vostrala', { app: { selectMatchCaptureSource } })
  vi.stubGlobal('navigator', { mediaDevices: { getDisplayMedia } })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(api, 'startMatchMedia').mockImplementation(async () => grant(1))
  vi.spyOn(api, 'stopMatchMedia').mockImplementation(async (id) => void openPublishers.delete(id))
  vi.spyOn(api, 'getMatchMediaStatus').mockResolvedValue({ recording_status: 'starting' })
  // `start` uses room 5 and does nothing unless that is the active room.
  setActiveRoom({ id: 5, title: '' })
})

test('publishes picture and sound, and follows the recorder until it is stopped', async () => {
  // `Date` is faked as well, because the store computes the end of each pause from the current
  // time.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  await start(true)
  expect(service.rooms[0]!.published).toEqual([
    { source: 'screen', simulcast: false },
    { source: 'screen-audio' },
  ])
  const phases = [capture.phase]
  for (const recording_status of ['recording', 'failed', 'starting', 'ready']) {
    vi.mocked(api.getMatchMediaStatus).mockResolvedValue({ recording_status })
    // One polling interval of the store, so each step brings exactly one new answer.
    await vi.advanceTimersByTimeAsync(5000)
    phases.push(capture.phase)
  }
  // `starting` changes no phase, so the fault lasts until `ready` arrives.
  expect(phases).toEqual(['publishing', 'recording', 'fault', 'fault', 'recording'])
  // A good answer clears only the error of an unanswered request. The recorder's fault stays on
  // display even after it records again.
  expect(capture.error).toContain('服务端录制故障')
  await capture.stop()
  // No timer is left, so the stop has also ended the pause between two requests.
  expect([capture.phase, held(), vi.getTimerCount()]).toEqual(['idle', [0, 0, 0], 0])
})

test('one question at a time goes to the recorder, and the next answer ends the doubt', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  const silent = pending<MatchMediaStatus>()
  vi.mocked(api.getMatchMediaStatus).mockReturnValueOnce(silent.promise)
  await start()
  // Four intervals pass, but the first request is still unanswered, and the loop waits for it.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(api.getMatchMediaStatus).toHaveBeenCalledOnce()
  silent.reject(new NoAnswerError())
  await vi.advanceTimersByTimeAsync(0)
  const errors = [capture.error]
  await vi.advanceTimersByTimeAsync(5000)
  expect([...errors, capture.error]).toEqual(['服务端没有及时响应，请重试', ''])
  await capture.stop()
})

test('starts nothing for another room, or beside a running capture', async () => {
  await capture.start(802, 6, 'window:1', false)
  expect(held()).toEqual([0, 0, 0])
  // The first call sets `connecting` before its first `await`, so the second one finds the store
  // busy.
  await Promise.all([start(), start()])
  expect(held()).toEqual([1, 1, 1])
})

// The last two cases have no reason, because the user caused the end and needs no notice.
test.each<[string, () => unknown, string?]>([
  ['the window is closed', () => tracks[0]!.dispatchEvent(new Event('ended')), '录制的画面已关闭'],
  ['the service hangs up', () => service.rooms[0]!.disconnect(), '录像服务已断开'],
  ['the user changes rooms', () => setActiveRoom({ id: 6, title: '' })],
  ['the account changes', resetAccountData],
])('ends when %s, and says so wherever nothing else does', async (_case, happen, reason) => {
  await start()
  await happen()
  await settle()
  // The store's own error stays empty: the reason goes to the window's frame only.
  expect([capture.phase, capture.roomId, capture.error, held()]).toEqual(['idle', null, '', [0, 0, 0]])
  expect(frameNotice.current.value?.text).toBe(reason && `${reason}，比赛录像已停止`)
})

test('ends when the window was closed while it connected', async () => {
  // The track ends without an event that the store could hear, so only its check of `readyState`
  // after connecting can notice it.
  vi.mocked(api.startMatchMedia).mockImplementation(async () => (tracks[0]!.stop(), grant(1)))
  await start()
  expect([capture.phase, held()]).toEqual(['idle', [0, 0, 0]])
})

// The message names the step that failed. The server's own reason is added where there is one, as
// in the second case; the browser's refusal adds none.
test.each([
  [
    '获取屏幕画面失败',
    () => getDisplayMedia.mockRejectedValueOnce(new DOMException('denied', 'NotAllowedError')),
  ],
  ['申请录像失败：录像席位已满', () => vi.mocked(api.startMatchMedia).mockRejectedValue(fullHouse)],
  ['连接录像服务失败', () => (service.control.reachable = false)],
])('releases everything and says %s', async (error, arrange) => {
  arrange()
  await start()
  expect([capture.phase, capture.error, held()]).toEqual(['idle', error, [0, 0, 0]])
})

test('a start that was stopped releases what it gets late, and leaves the next capture alone', async () => {
  const late = pending<MatchMediaStart>()
  vi.mocked(api.startMatchMedia).mockReturnValueOnce(late.promise)
  const first = start()
  await settle()
  await capture.stop()
  await start()
  // Publisher 7 arrives for the stopped start, while the new capture holds publisher 1. Only 7 may
  // be released.
  late.resolve(grant(7))
  await first
  expect([capture.phase, [...openPublishers], held()]).toEqual(['publishing', [1], [1, 1, 1]])
})

test('a slow stop doesn’t end the capture that followed it', async () => {
  await start()
  const slow = pending<void>()
  vi.mocked(api.stopMatchMedia).mockReturnValueOnce(slow.promise)
  const first = capture.stop()
  // The first stop has already taken the publisher out of the store, so this one has nothing to
  // wait for and makes the store idle at once.
  await capture.stop()
  await start()
  // The first stop is stale by now. It must neither show this error nor reset the running capture.
  slow.reject(new Error('太晚了'))
  await first
  expect([capture.phase, capture.roomId, capture.error]).toEqual(['publishing', 5, ''])
})

test('a release that gets no answer doesn’t keep the next room from recording', async () => {
  await start()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // This release never settles. The room change resets the store without waiting for it, so room 6
  // can start.
  vi.mocked(api.stopMatchMedia).mockReturnValueOnce(pending<void>().promise)
  setActiveRoom({ id: 6, title: '' })
  await vi.advanceTimersByTimeAsync(20_000)
  await capture.start(803, 6, 'window:1', false)
  expect([capture.phase, capture.roomId, capture.error]).toEqual(['publishing', 6, ''])
})

test('a failed release is told, but not in the next room', async () => {
  vi.mocked(api.stopMatchMedia).mockRejectedValue(new TypeError('Failed to fetch'))
  await start()
  await capture.stop()
  expect([capture.phase, capture.error]).toEqual(['idle', '停止录制失败'])
  await start()
  // The release fails again, but the room change has made that stop stale, so its error is
  // dropped.
  setActiveRoom({ id: 6, title: '' })
  await settle()
  expect([capture.phase, capture.error]).toEqual(['idle', ''])
})
