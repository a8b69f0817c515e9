/*
 * Follows the active room and offers its detail, its conversation and the host's voice actions to
 * the views. A change of room starts a refresh, which fills the resource cache and the chat list;
 * the computed values read from these two, so pushes that patch the cache show up here as well.
 * Refreshes and voice actions are tracked separately, and work that has been superseded no longer
 * touches the error or the flags.
 */
import type { RoomMember } from '@vostrala/api/records/rooms'
import type { VoicePolicy } from '@vostrala/api/records/voice'
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { api } from '../../core/api'
import { onAccountReset, storeContainer, useLatest } from '../../core/data'
import { failureText } from '../../core/failure-text'
import { cachedRef, changeResource, fetchResource, holdResource } from '../../core/resources'
import { socketReady } from '../../core/socket'
import { isRoomGoneError, patchRoomDetail, refreshActiveRoom, useActiveRoom } from '../../seat'
import { useChat } from './shared-store'
import { signedInUserId } from './state'

const useStore = defineStore('room-social', () => {
  const chat = useChat()
  const { activeRoom } = useActiveRoom()
  const roomId = computed(() => activeRoom.value?.id ?? 0)
  const detail = cachedRef('room-detail', () => [roomId.value])
  holdResource('room-detail', () => [roomId.value])
  const conversation = computed(() =>
    roomId.value ? chat.conversations.find((row) => row.room_id === roomId.value) : undefined,
  )
  const members = computed(() => detail.value?.members ?? [])
  // The ids are compared too, so a detail that is absent or belongs to another room can't make the
  // user host.
  const isHost = computed(
    () => detail.value?.id === roomId.value && detail.value.host_user_id === signedInUserId(),
  )
  const error = ref('')
  const loading = ref(false)
  const busy = ref(false)
  const refreshes = useLatest()
  // Actions need a tracker of their own. A successful action starts a refresh before its `finally`
  // runs; with a shared tracker this would abort the action, and `busy` would stay true.
  const actions = useLatest()

  async function refresh(): Promise<void> {
    const id = roomId.value
    // Begun before the check for a room, so that leaving a room also drops the answer still
    // expected for it.
    const own = refreshes.begin()
    loading.value = id !== 0
    if (!id) return
    error.value = ''
    try {
      const [, opened] = await Promise.all([
        fetchResource('room-detail', [id], { force: true }),
        api.openRoomConversation(id),
      ])
      // The room's detail reaches the cache through `fetchResource`, so only the conversation is
      // left to add. A row that is already in the list stays as it is.
      if (!own.aborted) chat.addConversationIfMissing(opened)
    } catch (cause) {
      if (own.aborted) return
      error.value = failureText(cause, '房间交流加载失败')
      // Awaited, so `loading` stays true until the seat has been checked.
      if (isRoomGoneError(cause)) await refreshActiveRoom(id)
    } finally {
      if (!own.aborted) loading.value = false
    }
  }

  async function runHostVoiceAction(action: (roomId: number) => Promise<void>): Promise<void> {
    const id = roomId.value
    if (!id || !isHost.value || busy.value) return
    const own = actions.begin()
    busy.value = true
    error.value = ''
    try {
      await action(id)
      // Not awaited: `busy` ends with the action itself, while the reload goes on.
      if (!own.aborted) void refresh()
    } catch (cause) {
      if (!own.aborted) error.value = failureText(cause, '语音管理失败')
    } finally {
      if (!own.aborted) busy.value = false
    }
  }

  const toggleMember = (member: Pick<RoomMember, 'user_id' | 'voice_muted'>) =>
    runHostVoiceAction(async (id) => {
      const { user_id, voice_muted } = member
      await api.muteRoomMember(id, user_id, !voice_muted)
      const change = (one: RoomMember) =>
        one.user_id === user_id ? { ...one, voice_muted: !voice_muted } : one
      // Runs only after the server has accepted the change, so a failed request leaves the cached
      // members alone.
      changeResource('room-detail', [id], (room) => ({ ...room, members: room.members.map(change) }))
    })

  const togglePolicy = (key: keyof VoicePolicy) =>
    runHostVoiceAction(async (id) => {
      const policy = {
        mute_all: detail.value?.voice_mute_all ?? false,
        allow_unmute: detail.value?.voice_allow_unmute ?? true,
      }
      const stored = await api.setRoomVoicePolicy(id, { ...policy, [key]: !policy[key] })
      // Takes the values that the server stored, which may differ from those sent, and shows them
      // before the reload ends.
      patchRoomDetail(id, { voice_mute_all: stored.mute_all, voice_allow_unmute: stored.allow_unmute })
    })

  // `immediate` covers a room that is already active when the store is created. With `sync`, the
  // flags are reset before the code that changed the room goes on.
  watch(
    roomId,
    () => {
      // An action in the previous room that is still unanswered must not block the actions in this one.
      actions.end()
      busy.value = false
      error.value = ''
      void refresh()
    },
    { immediate: true, flush: 'sync' },
  )
  // Loads the room again whenever the socket becomes ready; without an active room, `refresh`
  // stops early.
  watch(socketReady, (ready) => ready && refresh())
  onAccountReset(() => {
    error.value = ''
    loading.value = false
  })

  return { detail, conversation, members, isHost, error, loading, busy, refresh, toggleMember, togglePolicy }
})

/** The `room-social` store: keeps the active room's detail and conversation loaded, and has the host's voice controls. */
export const useRoomSocial = () => useStore(storeContainer)
