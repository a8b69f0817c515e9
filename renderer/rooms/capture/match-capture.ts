import type { Room } from 'livekit-client'
import { defineStore } from 'pinia'
import { computed, reactive, watch } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { sleepUntil, storeContainer, useLatest } from '../../core/data'
import { useActiveRoom } from '../../seat'
import { failureText, frameNotice } from '../../ui'

/**
 * | phase      | means                                        | next                        |
 * |------------|----------------------------------------------|-----------------------------|
 * | idle       | nothing is captured                          | connecting                  |
 * | connecting | `start` runs                                 | publishing, idle            |
 * | publishing | the picture goes out; the server hasn't said | recording, fault, idle      |
 * | recording  | the server records                           | fault, idle                 |
 * | fault      | the picture goes out, the recorder failed    | recording, idle             |
 */
type MatchCapturePhase = 'idle' | 'connecting' | 'publishing' | 'recording' | 'fault' | 'stopping'

const POLL_MS = 5000

const SOURCE_CLOSED = '录制的画面已关闭，比赛录像已停止'
const SERVICE_LOST = '录像服务已断开，比赛录像已停止'

const stopTracks = (stream: MediaStream | null) => stream?.getTracks().forEach((track) => track.stop())

const idle = () => ({
  phase: 'idle' as MatchCapturePhase,
  roomId: null as number | null,
  publisherId: null as number | null,
  sourceName: '',
})

const useStore = defineStore('match-capture', () => {
  const { activeRoom } = useActiveRoom()
  const state = reactive({ ...idle(), error: '', gameAudio: false })
  let stream: MediaStream | null = null
  let connection: Room | null = null
  /** Every start and every stop is a run, and so a new room ends both. */
  const latest = useLatest()

  /** Asks until the capture ends, each time once the answer before has come or failed. */
  async function followRecorder(publisherId: number, run: AbortSignal) {
    let doubt = ''
    while (!run.aborted) {
      try {
        const { recording_status: status } = await api.getMatchMediaStatus(publisherId)
        if (run.aborted) return
        if (state.error === doubt) state.error = ''
        if (status === 'recording' || status === 'ready') state.phase = 'recording'
        if (status === 'failed') {
          state.phase = 'fault'
          state.error = '服务端录制故障，已保存的时段请到赛事后台核对'
        }
      } catch (failure) {
        if (run.aborted) return
        state.error = doubt = failureText(failure, '无法确认服务端录制状态')
      }
      await sleepUntil(Date.now() + POLL_MS, run)
    }
  }

  /** `reason` tells the user why, when it wasn't they who stopped. */
  async function stop(reason = ''): Promise<void> {
    const run = latest.begin()
    const { publisherId } = state
    const room = connection
    stopTracks(stream)
    state.publisherId = stream = connection = null
    state.phase = 'stopping'
    if (reason) state.error = reason

    await room?.disconnect().catch(() => {})
    try {
      if (publisherId !== null) await api.stopMatchMedia(publisherId)
    } catch (failure) {
      if (!run.aborted && !reason) state.error = failureText(failure, '停止录制失败')
    }
    // A second stop has nothing to wait for, and after it a new capture may be running.
    if (!run.aborted) Object.assign(state, idle())
  }

  /** Whoever plays believes that it goes on, and has the room's page out of sight. */
  function endAlone(reason: string): Promise<void> {
    frameNotice.show(reason, { tone: 'warning', about: 'match capture' })
    return stop()
  }

  /** Returns when the picture goes out or the attempt has ended; never throws. */
  async function start(
    matchId: number,
    roomId: number,
    sourceId: string,
    withGameAudio: boolean,
  ): Promise<void> {
    if (state.phase !== 'idle' || roomId !== activeRoom.value?.id) return
    // `stop` has released what the store held. What arrives after it is released here, and only that: the store may
    // hold the next capture by then.
    const run = latest.begin()
    const endOn = (reason: string) => () => void (run.aborted || endAlone(reason))
    frameNotice.withdraw('match capture')
    Object.assign(state, { phase: 'connecting', roomId, error: '' })

    let step = '选择采集来源'
    try {
      const { name, audio } = await bridge().app.selectMatchCaptureSource(sourceId, withGameAudio)
      if (run.aborted) return
      Object.assign(state, { sourceName: name, gameAudio: audio })

      // Before anything slow: the browser grants a display capture only shortly after a click.
      step = '获取屏幕画面'
      const display = await navigator.mediaDevices.getDisplayMedia({ video: true, audio })
      if (run.aborted) return stopTracks(display)
      stream = display

      step = '申请录像'
      const { publisher_id: publisherId, grant } = await api.startMatchMedia(matchId, audio)
      if (run.aborted) {
        // The next capture of the same match may have been given it too.
        if (publisherId !== state.publisherId) await api.stopMatchMedia(publisherId)
        return
      }
      state.publisherId = publisherId

      const { Room, RoomEvent, Track } = await import('livekit-client')
      if (run.aborted) return
      const room = (connection = new Room({ adaptiveStream: true, dynacast: true }))

      step = '连接录像服务'
      // The media client gives its first request three seconds, which a machine busy with a game can miss.
      await room.connect(grant.url, grant.token, { maxRetries: 3 })
      if (run.aborted) return await room.disconnect()
      // Only now: a failing `connect` also reports a disconnection, which would end the attempt without a word.
      room.on(RoomEvent.Disconnected, endOn(SERVICE_LOST))
      const [video] = display.getVideoTracks()
      if (!video) throw new Error('没有获得屏幕画面')
      if (video.readyState === 'ended') return await endAlone(SOURCE_CLOSED)
      video.addEventListener('ended', endOn(SOURCE_CLOSED))

      step = '推送画面'
      await room.localParticipant.publishTrack(video, { source: Track.Source.ScreenShare, simulcast: false })
      for (const sound of display.getAudioTracks()) {
        if (run.aborted) return
        await room.localParticipant.publishTrack(sound, { source: Track.Source.ScreenShareAudio })
      }
      if (run.aborted) return

      state.phase = 'publishing'
      void followRecorder(publisherId, run)
    } catch (failure) {
      if (run.aborted) return
      console.warn(`[match-capture] ${step}失败`, failure)
      const reason = failureText(failure, '')
      await stop(`${step}失败${reason && `：${reason}`}`)
    }
  }

  watch(
    () => activeRoom.value?.id,
    (activeId) => {
      if (activeId === state.roomId) return
      // The next room doesn't wait for this one's publisher, and hears nothing of it.
      if (state.roomId !== null) void stop()
      latest.end()
      Object.assign(state, idle(), { error: '' })
    },
    { flush: 'sync' },
  )

  return {
    phase: computed(() => state.phase),
    roomId: computed(() => state.roomId),
    publisherId: computed(() => state.publisherId),
    sourceName: computed(() => state.sourceName),
    error: computed(() => state.error),
    gameAudio: computed(() => state.gameAudio),
    start,
    stop: () => stop(),
  }
})

/** The `match-capture` store: one window or screen at a time, published for the server to record an event match. */
export const useMatchCapture = () => useStore(storeContainer)
