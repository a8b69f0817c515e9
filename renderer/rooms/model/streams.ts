import { computed, ref } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { failureText } from '../../ui'
import type { RoomPage } from './room-page'
import { useSaving } from './saving'

/** The streams on which a match room can be watched. */
export function useRoomStreams(page: RoomPage, load: () => Promise<void>) {
  const { room } = page
  const canStream = computed(() => page.hasSeat.value && page.isHost.value && Boolean(room.value?.event_id))
  const editingStream = ref(false)
  const streamTitleDraft = ref('')
  const streamDraft = ref('')
  const streamError = ref('')
  const { saving: savingStream, save } = useSaving(page)

  function startEditStream() {
    streamTitleDraft.value = streamDraft.value = streamError.value = ''
    editingStream.value = true
  }

  function saveStream() {
    streamError.value = ''
    return save({
      send: (id) => api.createRoomStreamLink(id, streamTitleDraft.value.trim(), streamDraft.value.trim()),
      done: async () => {
        await load()
        editingStream.value = false
      },
      failed: (failure) => (streamError.value = failureText(failure, '保存失败')),
    })
  }

  function removeStream(linkId: number) {
    streamError.value = ''
    return save({
      send: (id) => api.deleteRoomStreamLink(id, linkId),
      done: () => load(),
      failed: (failure) => (streamError.value = failureText(failure, '删除失败')),
    })
  }

  async function openStream(url = room.value?.stream_links[0]?.url || room.value?.stream_url) {
    if (url) await bridge().app.openExternal(url).catch(page.notice.attempt('打不开这个直播链接'))
  }

  return {
    canStream,
    editingStream,
    streamTitleDraft,
    streamDraft,
    streamError,
    savingStream,
    startEditStream,
    saveStream,
    removeStream,
    openStream,
  }
}
