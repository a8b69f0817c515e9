/*
 * Keeps the server's offer to record the room's match and guides the user from there to a running
 * capture. `useMediaMatch` turns the availability answers into `mediaMatchId`; `useRoomRecording`
 * reads that id, checks the screen permission, lists the sources and starts the capture. A capture
 * needs both an offered match and a chosen source.
 */
import { computed, ref, shallowRef, watch } from 'vue'
import type { MatchCaptureSource } from '../../../bridge'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'
import { useMatchCapture } from '../capture'
import type { RoomPage } from './room-page'

const PERMISSION_MISSING =
  '比赛录像需要屏幕录制权限：请在系统设置「隐私与安全性 → 屏幕与系统录音」中允许本客户端，然后完全退出并重启客户端'

/** The match that the server wants recorded here. It stays until the next answer or until the room's match changes. */
export function useMediaMatch(page: RoomPage) {
  const { room, roomId } = page
  const mediaMatchId = ref<number | null>(null)
  const matchId = () => room.value?.current_match?.id
  const questions = useLatest()

  async function refreshMediaMatch() {
    // Beginning comes before the early return, so even a call that asks nothing makes older
    // answers void.
    const question = questions.begin()
    if (!room.value?.event_id || page.isClosed.value) return
    const offer = await api.getRoomMediaAvailability(roomId).catch(() => null)
    // A failed request counts as no answer and keeps the former offer; only a real answer may
    // withdraw it.
    if (!offer || question.aborted) return
    mediaMatchId.value = offer.available ? (offer.match_id ?? null) : null
  }

  // Registered before the refresh, so the old match's offer is gone before the new question is
  // sent. A change of status alone keeps the offer until the answer comes.
  watch(matchId, () => (mediaMatchId.value = null))
  watch([matchId, () => room.value?.current_match?.status], refreshMediaMatch)

  return { mediaMatchId, refreshMediaMatch }
}

/** Choosing the window or screen that is recorded. */
export function useRoomRecording(page: RoomPage, mediaMatchId: { readonly value: number | null }) {
  const capture = useMatchCapture()
  const capturePickerOpen = ref(false)
  const captureSources = shallowRef<MatchCaptureSource[]>([])
  const chosenCaptureSource = ref('')
  const includeGameAudio = ref(false)
  const gameAudioSupported = ref(false)
  const captureError = ref('')

  bridge()
    .app.info()
    .then(({ matchCaptureAudio }) => (gameAudioSupported.value = matchCaptureAudio))
    .catch(() => {})

  async function openCapturePicker() {
    const { app, voiceWidget } = bridge()
    captureError.value = ''
    try {
      // The system is asked for permission only if it is missing, and the second result decides.
      if (
        (await voiceWidget.screenPermission()) === 'required' &&
        (await voiceWidget.requestScreenPermission()) === 'required'
      ) {
        captureError.value = PERMISSION_MISSING
        // If this fails, the error text still describes the way to these settings.
        await voiceWidget.openScreenSettings().catch(() => {})
        return
      }
      const sources = await app.listMatchCaptureSources()
      captureSources.value = sources
      // The former choice may no longer be in the new list, so the user has to choose again.
      chosenCaptureSource.value = ''
      capturePickerOpen.value = true
    } catch (failure) {
      captureError.value = failureText(failure, '无法列出游戏窗口')
    }
  }

  async function beginCapture() {
    if (!mediaMatchId.value || !chosenCaptureSource.value) return
    capturePickerOpen.value = false
    await capture.start(mediaMatchId.value, page.roomId, chosenCaptureSource.value, includeGameAudio.value)
  }

  return {
    capture,
    capturingHere: computed(() => capture.roomId === page.roomId),
    capturePickerOpen,
    captureSources,
    chosenCaptureSource,
    includeGameAudio,
    gameAudioSupported,
    captureError,
    openCapturePicker,
    beginCapture,
  }
}
