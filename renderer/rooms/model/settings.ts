/*
 * Lets the host change a room's lock, notice and tags. Each part sends through its own
 * `useSaving`, so a second change of the same kind is dropped while one is running, but different
 * kinds don't block each other. The room shown changes only once the server has answered.
 */
import { computed, ref, watch } from 'vue'
import { api } from '../../core/api'
import { failureText } from '../../ui'
import { useGameTags } from '../widgets'
import type { RoomPage } from './room-page'
import { useSaving } from './saving'

export function useRoomLock(page: RoomPage) {
  const { room, error } = page
  const { saving: locking, save } = useSaving(page)
  const wanted = ref(false)

  async function toggleLock() {
    if (!room.value || !page.isHost.value || locking.value || page.busy.value) return
    // The target is fixed before sending, so the request, the patch and the error text agree even
    // if the room is reloaded meanwhile.
    const locked = (wanted.value = !room.value.locked)
    error.value = ''
    await save({
      send: (id) => api.lockRoom(id, locked),
      done: () => page.patchRoom({ locked }),
      failed: (failure) => {
        error.value = failureText(failure, locked ? '锁车门失败，请重试' : '解锁车门失败，请重试')
      },
    })
  }

  // Null while nothing is being sent, since `wanted` keeps its last value.
  return { locking, lockTarget: computed(() => (locking.value ? wanted.value : null)), toggleLock }
}

export function useRoomNotice(page: RoomPage) {
  const editingNotice = ref(false)
  const noticeDraft = ref('')
  const noticeError = ref('')
  const { saving: savingNotice, save } = useSaving(page)

  function startEditNotice() {
    noticeDraft.value = page.room.value?.notice ?? ''
    noticeError.value = ''
    editingNotice.value = true
  }

  function saveNotice() {
    noticeError.value = ''
    return save({
      send: (id) => api.setRoomNotice(id, noticeDraft.value),
      done: (notice) => {
        page.patchRoom({ notice })
        // The editor closes only on success; after a failure the draft stays for another try.
        editingNotice.value = false
      },
      failed: (failure) => (noticeError.value = failureText(failure, '保存失败')),
    })
  }

  return { editingNotice, noticeDraft, noticeError, savingNotice, startEditNotice, saveNotice }
}

export function useRoomTags(page: RoomPage) {
  const { hasTags: hasGameTags } = useGameTags(() => page.room.value?.game ?? '')
  const editingTags = ref(false)
  const tagDraft = ref<string[]>([])
  const { saving: savingTags, save } = useSaving(page)
  // Closes an open editor when the room's game turns out to have no tags.
  watch(hasGameTags, (has) => has || (editingTags.value = false))

  function startEditTags() {
    if (!hasGameTags.value) return
    // A copy, so that editing the draft doesn't change the cached room.
    tagDraft.value = [...(page.room.value?.tags ?? [])]
    editingTags.value = true
  }

  const saveTags = () =>
    save({
      send: (id) => api.setRoomTags(id, tagDraft.value),
      done: (tags) => {
        page.patchRoom({ tags })
        editingTags.value = false
      },
      failed: page.notice.attempt('标签保存失败'),
    })

  return { hasGameTags, editingTags, tagDraft, savingTags, startEditTags, saveTags }
}
