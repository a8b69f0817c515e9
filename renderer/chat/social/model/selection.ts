import type { Conversation } from '@vostrala/api/records/chat'
import { computed, onScopeDispose, ref, shallowRef, toRef, watch, type Ref } from 'vue'
import type { SocialNavigation } from '../../../../bridge'
import { accountEpoch, useLatest } from '../../../core/data'
import { useWorkspace } from '../../../core/workspace'
import { useActiveRoom } from '../../../seat'
import { useTransientNotice } from '../../../ui'
import { hasDraft, useChat, useRoomSocial } from '../../store'
import { channelOf, isActiveRoom, type SocialChannel } from './channels'

/** The selected conversation and the functions that change it. All other parts of the social model use them. */
export type Selection = ReturnType<typeof useSelection>

export const folded = (text: string): string => text.toLocaleLowerCase('zh-CN')

export function useSelection(expanded: Ref<boolean>, isEngaged: Readonly<Ref<boolean>>) {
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
  /** True if something was selected while the list was loading. Then the end of the load must not select again. */
  const skipInitialSelection = ref(false)
  const focusRequest = shallowRef<SocialNavigation | null>(null)

  /** Changes of the selection that wait for the server. Any other change of the selection aborts them. */
  const moves = useLatest()
  watch([section, channel, selectedId], moves.end, { flush: 'sync' })
  onScopeDispose(() => notice.dismiss())

  /**
   * Calls `open` once the user isn't writing and has no dialog open. For conversations that open by themselves, or so
   * late that the user has begun something else. If the user changes the selection first, `open` isn't called.
   */
  function whenFree(open: () => void) {
    if (!isEngaged.value) return open()
    const move = moves.begin()
    const stop = watch(isEngaged, () => move.aborted || open(), { once: true, flush: 'sync' })
    move.addEventListener('abort', stop)
  }

  function overtakeLoad() {
    if (loading.value) skipInitialSelection.value = true
  }

  /** The conversations that can be shown. A room that the user has left is only shown if it has an unsent draft. */
  const visibleConversations = computed(() =>
    chat.conversations.filter((row) => row.kind !== 'room' || isActiveRoom(row) || hasDraft(row.id)),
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
    const row = visibleConversations.value.find(isActiveRoom)
    return row ? { ...row, room_title: roomTitle.value || row.room_title } : null
  })

  const selected = computed((): Conversation | null => {
    if (roomSelected.value) return roomConversation.value
    const preview = channel.value === 'chat' && findPreview(selectedId.value)
    if (preview) return preview
    const row = findVisible(selectedId.value)
    return row && channelOf(row) === channel.value ? row : null
  })

  /**
   * Counts how often the user has chosen a section, so that `stage` notices each choice. Without it, opening the next
   * room while an ended room's unsent draft is on screen would change nothing: `channel` is `room` both times.
   */
  const choices = ref(0)
  /**
   * `row` is the conversation on screen, `place` the selection that it belongs to. While the user is writing, `row`
   * only changes with the selection. It stays even if its room has ended or it has been removed from the list.
   */
  const stage = computed((before?: { place: string; row: Conversation | null }) => {
    const place = [accountEpoch.value, choices.value, section.value, channel.value, selectedId.value].join()
    const kept = isEngaged.value && before?.place === place ? before.row : null
    if (!kept || selected.value?.id === kept.id) return { place, row: selected.value }
    return { place, row: chat.conversations.find(({ id }) => id === kept.id) ?? kept }
  })
  /** The conversation on screen. */
  const current = computed(() => stage.value.row)

  function selectSection(next: 'messages' | 'friends') {
    moves.end()
    choices.value += 1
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
    isEngaged,
    whenFree,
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
