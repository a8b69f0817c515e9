import type { Room } from 'livekit-client'
import { defineStore } from 'pinia'
import { computed, reactive, watch } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { sleepUntil, storeContainer, useLatest } from '../../core/data'
import { useActiveRoom } from '../../seat'
import { failureText, frameNotice } from '../../ui'

/**
 * | phase      | means                                              | next                       |
 * |------------|----------------------------------------------------|----------------------------|
 * | idle       | nothing is captured                                | connecting                 |
 * | connecting | `start` is running                                 | publishing, stopping       |
 * | publishing | the picture is sent; the server may not record yet | recording, fault, stopping |
 * | recording  | the server is recording                            | fault, stopping            |
 * | fault      | the picture is sent, but the recorder has failed   | recording, stopping        |
 * | stopping   | `stop` is running                                  | idle                       |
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
  /** Each `start` and each `stop` is a run. It becomes stale when the next run begins or the user changes the room. */
  const latest = useLatest()

  /** Requests the recorder's status until the capture ends. Each request waits for the end of the previous one. */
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

  /** `reason` is shown to the user. It is empty if they have stopped the capture themselves. */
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
    // After a second `stop`, a new capture may already be running. Its state must not be reset.
    if (!run.aborted) Object.assign(state, idle())
  }

  /** Ends the capture and shows `reason` in the window's frame: a user who is playing may not see the room's page. */
  function endAlone(reason: string): Promise<void> {
    frameNotice.show(reason, { tone: 'warning', about: 'match capture' })
    return stop()
  }

  /** Resolves when the picture is being sent or the attempt has ended. Never throws. */
  async function start(
    matchId: number,
    roomId: number,
    sourceId: string,
    withGameAudio: boolean,
  ): Promise<void> {
    if (state.phase !== 'idle' || roomId !== activeRoom.value?.id) return
    // `stop` releases what the store holds at that time. After a `stop`, each step below releases only its own late
    // result, because the store may already hold the next capture.
    const run = latest.begin()
    const endOn = (reason: string) => () => void (run.aborted || endAlone(reason))
    frameNotice.withdraw('match capture')
    Object.assign(state, { phase: 'connecting', roomId, error: '' })

    let step = '选择采集来源'
    try {
      const { name, audio } = await bridge().app.selectMatchCaptureSource(sourceId, withGameAudio)
      if (run.aborted) return
      Object.assign(state, { sourceName: name, gameAudio: audio })

      // This comes before all slow steps, because the browser only allows a display capture shortly after a click.
      step = '获取屏幕画面'
      const display = await navigator.mediaDevices.getDisplayMedia({ video: true, audio })
      if (run.aborted) return stopTracks(display)
      stream = display

      step = '申请录像'
      const { publisher_id: publisherId, grant } = await api.startMatchMedia(matchId, audio)
      if (run.aborted) {
        // If the next capture of this match has got the same publisher, stopping it here would end that capture.
        if (publisherId !== state.publisherId) await api.stopMatchMedia(publisherId)
        return
      }
      state.publisherId = publisherId

      const { Room, RoomEvent, Track } = await import('livekit-client')
      if (run.aborted) return
      const room = (connection = new Room({ adaptiveStream: true, dynacast: true }))

      step = '连接录像服务'
      // The media client's first request ends after three seconds. A machine that runs a game may need more tries.
      await room.connect(grant.url, grant.token, { maxRetries: 3 })
      if (run.aborted) return await room.disconnect()
      // The listener is added only now: a failing `connect` also emits this event, which would hide the error.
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
      // The next room doesn't wait for this `stop`, and doesn't show its errors.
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
