import type { Room } from 'livekit-client'
import { defineStore } from 'pinia'
import { computed, reactive, watch } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { onAccountReset, storeContainer } from '../../core/data'
import { inTime } from '../../core/request'
import { useActiveRoom } from '../../seat'
import { failureText } from '../../ui'

/**
 * | phase      | means                                        | next                        |
 * |------------|----------------------------------------------|-----------------------------|
 * | idle       | nothing is captured                          | connecting                  |
 * | connecting | `start` runs                                 | publishing, idle            |
 * | publishing | the picture goes out; the server hasn't said | recording, fault, idle      |
 * | recording  | the server records                           | fault, idle                 |
 * | fault      | the picture goes out, the recorder failed    | recording, idle             |
 */
type MatchCapturePhase = 'idle' | 'connecting' | 'publishing' | 'recording' | 'fault'

const POLL_MS = 5000

const stopTracks = (stream: MediaStream | null) => stream?.getTracks().forEach((track) => track.stop())

const useStore = defineStore('match-capture', () => {
  const { activeRoom } = useActiveRoom()
  const state = reactive({
    phase: 'idle' as MatchCapturePhase,
    roomId: null as number | null,
    publisherId: null as number | null,
    sourceName: '',
    error: '',
    gameAudio: false,
  })
  let stream: MediaStream | null = null
  let connection: Room | null = null
  let pollTimer: ReturnType<typeof setInterval> | undefined
  /** Raised by every start and stop; whoever comes back from a wait under another number has been overtaken. */
  let generation = 0
  /** Raised whenever the error is cleared: a failure from before belongs to another capture or room. */
  let errorClears = 0

  function clearError() {
    errorClears += 1
    state.error = ''
  }

  async function poll(publisherId: number) {
    try {
      const { recording_status: status } = await api.getMatchMediaStatus(publisherId)
      if (state.publisherId !== publisherId) return
      if (status === 'recording' || status === 'ready') state.phase = 'recording'
      if (status === 'failed') {
        state.phase = 'fault'
        state.error = '服务端录制故障，已保存的时段请到赛事后台核对'
      }
    } catch (failure) {
      if (state.publisherId === publisherId) state.error = failureText(failure, '无法确认服务端录制状态')
    }
  }

  async function stop(): Promise<void> {
    const own = ++generation
    const clearsBefore = errorClears
    const { publisherId } = state
    const room = connection
    clearInterval(pollTimer)
    stopTracks(stream)
    state.publisherId = stream = connection = null

    if (room) await room.disconnect().catch(() => {})
    try {
      // Until this ends no capture can start, and in the next room there is no button for a second stop.
      if (publisherId !== null) await inTime(api.stopMatchMedia(publisherId))
    } catch (failure) {
      if (clearsBefore === errorClears) state.error = failureText(failure, '停止录制失败')
    }
    // A second stop has nothing to wait for, and after it a new capture may be running.
    if (own === generation) Object.assign(state, { phase: 'idle', roomId: null, sourceName: '' })
  }

  /** Returns when the picture goes out or the attempt has ended; never throws. */
  async function start(
    matchId: number,
    roomId: number,
    sourceId: string,
    withGameAudio: boolean,
  ): Promise<void> {
    if (state.phase !== 'idle' || roomId !== activeRoom.value?.id) return
    const own = ++generation
    // `stop` has released what the store held. What arrives after it is released here, and only that: the store may
    // hold the next capture by then.
    const overtaken = () => own !== generation
    const end = () => void (overtaken() || stop())
    clearError()
    Object.assign(state, { phase: 'connecting', roomId })

    let step = '选择采集来源'
    try {
      const { name, audio } = await bridge().app.selectMatchCaptureSource(sourceId, withGameAudio)
      if (overtaken()) return
      Object.assign(state, { sourceName: name, gameAudio: audio })

      // Before anything slow: the browser grants a display capture only shortly after a click.
      step = '获取屏幕画面'
      const display = await navigator.mediaDevices.getDisplayMedia({ video: true, audio })
      if (overtaken()) return stopTracks(display)
      stream = display

      step = '申请录像'
      const { publisher_id: publisherId, grant } = await api.startMatchMedia(matchId, audio)
      if (overtaken()) return await api.stopMatchMedia(publisherId)
      state.publisherId = publisherId

      const { Room, RoomEvent, Track } = await import('livekit-client')
      if (overtaken()) return
      const room = (connection = new Room({ adaptiveStream: true, dynacast: true }))

      step = '连接录像服务'
      // The media client gives its first request three seconds, which a machine busy with a game can miss.
      await room.connect(grant.url, grant.token, { maxRetries: 3 })
      if (overtaken()) return await room.disconnect()
      // Only now: a failing `connect` also reports a disconnection, which would end the attempt without a word.
      room.on(RoomEvent.Disconnected, end)
      const [video] = display.getVideoTracks()
      if (!video) throw new Error('没有获得屏幕画面')
      if (video.readyState === 'ended') return await stop()
      video.addEventListener('ended', end)

      step = '推送画面'
      await room.localParticipant.publishTrack(video, { source: Track.Source.ScreenShare, simulcast: false })
      for (const sound of display.getAudioTracks()) {
        if (overtaken()) return
        await room.localParticipant.publishTrack(sound, { source: Track.Source.ScreenShareAudio })
      }
      if (overtaken()) return

      state.phase = 'publishing'
      pollTimer = setInterval(() => void poll(publisherId), POLL_MS)
      void poll(publisherId)
    } catch (failure) {
      if (overtaken()) return
      const text = `${step}失败：${failure instanceof Error ? `${failure.name}: ${failure.message}` : '未知错误'}`
      console.warn('[match-capture]', text)
      const clearsBefore = errorClears
      await stop()
      if (clearsBefore === errorClears) state.error = text
    }
  }

  watch(
    () => activeRoom.value?.id,
    (activeId) => {
      if (activeId === state.roomId) return
      // `clearError` comes second: `stop` then keeps a later failure to itself, which the next room would show.
      if (state.roomId !== null) void stop()
      clearError()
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
    stop,
  }
})

/** The `match-capture` store: one window or screen at a time, published for the server to record an event match. */
export const useMatchCapture = () => useStore(storeContainer)

onAccountReset(() => void useMatchCapture().stop())
