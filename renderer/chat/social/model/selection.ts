import type { Conversation } from '@vostrala/api/records/chat'
import { computed, onScopeDispose, ref, shallowRef, toRef, watch, type Ref } from 'vue'
import type { SocialNavigation } from '../../../../bridge'
import { useLatest } from '../../../core/data'
import { useWorkspace } from '../../../core/workspace'
import { useActiveRoom } from '../../../seat'
import { useTransientNotice } from '../../../ui'
import { useChat, useRoomSocial } from '../../store'
import { channelOf, type SocialChannel } from './channels'

/** The selection and the ways to move it: what every other piece of the social model stands on. */
export type Selection = ReturnType<typeof useSelection>

export const folded = (text: string): string => text.toLocaleLowerCase('zh-CN')

export function useSelection(expanded: Ref<boolean>) {
  const chat = useChat()
  const roomSocial = useRoomSocial()
  const workspace = useWorkspace()
  const { activeRoom } = useActiveRoom()
  const notice = useTransientNotice()

  const section = toRef(workspace, 'socialSection')
  const selectedId = toRef(workspace, 'socialConversation')
  const search = toRef(workspace, 'socialSearch')
  const channel = ref<SocialChannel>('chat')
  const loading = ref(true)
  /** The user or a request chose while the list loaded: the end of the load must not choose again. */
  const skipInitialSelection = ref(false)
  const focusRequest = shallowRef<SocialNavigation | null>(null)

  /** A move that waits for the server is overtaken by the next one, and by whatever else changes the selection. */
  const moves = useLatest()
  watch([section, channel, selectedId], moves.end, { flush: 'sync' })
  onScopeDispose(() => notice.dismiss())

  function overtakeLoad() {
    if (loading.value) skipInitialSelection.value = true
  }

  const visibleConversations = computed(() =>
    chat.conversations.filter(({ kind, room_id }) => kind !== 'room' || room_id === activeRoom.value?.id),
  )
  const findVisible = (id: number) => visibleConversations.value.find((row) => row.id === id)
  const findPreview = (id: number) =>
    chat.previewConversation?.id === id ? chat.previewConversation : undefined
  const findClubChannel = (clubId: number) =>
    visibleConversations.value.find(({ kind, club_id }) => kind === 'club' && club_id === clubId)
  const clubServiceConversations = computed(() =>
    visibleConversations.value.filter((row) => channelOf(row) === 'club_service'),
  )

  const roomSelected = computed(
    () => activeRoom.value !== null && section.value === 'messages' && channel.value === 'room',
  )
  const activeRoomDetail = computed(() =>
    activeRoom.value && roomSocial.detail?.id === activeRoom.value.id ? roomSocial.detail : null,
  )
  const roomTitle = computed(() => activeRoomDetail.value?.title || activeRoom.value?.title || '')
  const roomConversation = computed((): Conversation | null => {
    const row = visibleConversations.value.find(({ kind }) => kind === 'room')
    return row ? { ...row, room_title: roomTitle.value || row.room_title } : null
  })

  /** The conversation on screen. */
  const current = computed((): Conversation | null => {
    if (roomSelected.value) return roomConversation.value
    const preview = channel.value === 'chat' && findPreview(selectedId.value)
    if (preview) return preview
    const row = findVisible(selectedId.value)
    return row && channelOf(row) === channel.value ? row : null
  })

  function selectSection(next: 'messages' | 'friends') {
    moves.end()
    section.value = next
    search.value = ''
    expanded.value = true
  }

  /** Puts a conversation of the 聊天 list on screen. */
  function showChat(id: number) {
    selectedId.value = id
    channel.value = 'chat'
    section.value = 'messages'
    search.value = ''
  }

  function closeConversation() {
    moves.end()
    overtakeLoad()
    focusRequest.value = null
    selectedId.value = 0
    if (channel.value === 'room') channel.value = 'chat'
  }

  function openChatList() {
    closeConversation()
    channel.value = 'chat'
    selectSection('messages')
  }

  function openStewardChannel() {
    overtakeLoad()
    if (section.value === 'messages' && channel.value === 'club_service') return
    selectSection('messages')
    channel.value = 'club_service'
    selectedId.value = clubServiceConversations.value[0]?.id ?? 0
  }

  function openRoomChannel() {
    if (!activeRoom.value) return
    channel.value = 'room'
    selectSection('messages')
    if (!roomConversation.value && !roomSocial.loading) void roomSocial.refresh()
  }

  function reselectAfterRoom() {
    const selected = findVisible(selectedId.value)
    const candidate =
      (selected?.kind === 'room' ? undefined : selected) ??
      findPreview(selectedId.value) ??
      findClubChannel(workspace.selectedClub) ??
      visibleConversations.value.find(({ kind }) => kind === 'direct')
    selectedId.value = candidate?.id ?? 0
    channel.value = channelOf(candidate)
    if (section.value === 'messages') search.value = ''
  }

  return {
    chat,
    roomSocial,
    activeRoom,
    notice,
    expanded,
    section,
    channel,
    selectedId,
    search,
    searchText: computed(() => folded(search.value.trim())),
    showStewardConversations: toRef(workspace, 'socialShowStewardConversations'),
    loading,
    skipInitialSelection,
    focusRequest,
    moves,
    overtakeLoad,
    visibleConversations,
    findVisible,
    findPreview,
    findClubChannel,
    clubServiceConversations,
    roomSelected,
    activeRoomDetail,
    roomTitle,
    roomConversation,
    current,
    selectSection,
    showChat,
    closeConversation,
    openChatList,
    openStewardChannel,
    openRoomChannel,
    reselectAfterRoom,
  }
}
