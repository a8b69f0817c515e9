/*
 * Derives the rows of the current channel from the selection's conversations, the folded search
 * text and a filter. While a steward searches, the server's results take the place of the local
 * service rows, and the filter does not apply to the chat rows. The counts, buttons and
 * placeholders come from the same state, so they follow each change of it. Rows opened under a
 * filter are remembered in `keptInFilter` until the filter changes or the layer collapses.
 */
import type { Conversation } from '@vostrala/api/records/chat'
import { computed, reactive, ref, watch } from 'vue'
import { accountEpoch, useAccount } from '../../../core/data'
import { lookupPeople } from '../../../core/directories'
import {
  compareConversations,
  conversationLabel,
  conversationSummary,
  decodeMentions,
  hasMention,
  isServiceSteward,
  lastMessagePreview,
} from '../../model'
import { channelOf, isStewardSideConversation } from './channels'
import { folded, type Selection } from './selection'
import { useStewardSearch } from './steward-search'

type ConversationFilter = 'all' | 'unread' | 'pending'
export type ConversationList = ReturnType<typeof useConversationList>

/**
 * A mention makes a row unread even when its count is 0.
 */
export const isUnread = (row: Conversation): boolean => row.unread > 0 || hasMention(row)
/**
 * The flag matters only to the steward. For the member of the same conversation, the row is not
 * pending.
 */
export const isPending = (row: Conversation): boolean => isServiceSteward(row) && row.service_pending
/**
 * The ids of the people mentioned in the preview of the last message. Their names may have to be
 * looked up.
 */
const mentionedIn = (row: Conversation) =>
  decodeMentions(lastMessagePreview(row), String).spans.map(({ uid }) => uid)
const filters = { all: () => true, unread: isUnread, pending: isPending }

/** Which conversations are listed, and in which order. */
export function useConversationList(selection: Selection) {
  const { chat, section, channel, expanded, searchText, showStewardConversations } = selection
  const { visibleConversations, roomConversation } = selection
  const account = useAccount()

  const filter = ref<ConversationFilter>('all')
  /** Rows that were opened from a filtered list. They stay there, even when they no longer pass the filter. */
  const keptInFilter = reactive(new Set<number>())
  const passesFilter = (row: Conversation) => filters[filter.value](row)

  // Choosing the current filter again keeps the rows that were opened under it. A real change
  // forgets them.
  function setConversationFilter(next: ConversationFilter) {
    if (next === filter.value) return
    filter.value = next
    keptInFilter.clear()
  }
  watch(accountEpoch, () => setConversationFilter('all'))
  watch(expanded, (open) => open || keptInFilter.clear())

  const chatListShown = computed(() => section.value === 'messages' && channel.value !== 'club_service')
  const isSteward = computed(() => account.stewardClubs.length > 0)
  // The server is searched only where its results can be shown: in the list of chats, for a
  // steward who hasn't hidden the conversations they serve.
  const stewardSearchEnabled = computed(
    () => chatListShown.value && showStewardConversations.value && isSteward.value,
  )
  // Collapsing the layer empties the query, so no search goes on for a list that nobody sees.
  const stewardSearchQuery = computed(() =>
    stewardSearchEnabled.value && expanded.value ? selection.search.value.trim() : '',
  )
  const stewardSearch = useStewardSearch(stewardSearchQuery)
  const { stewardSearching } = stewardSearch

  const chatChannelConversations = computed(() => {
    const rows = visibleConversations.value.filter(
      (row) =>
        channelOf(row) === 'chat' && (showStewardConversations.value || !isStewardSideConversation(row)),
    )
    // An open conversation that isn't in the list yet, such as a search result, is added as a
    // preview. Once the list contains the same id, the listed row replaces it, so it never appears
    // twice.
    const preview = chat.previewConversation
    return preview && !rows.some(({ id }) => id === preview.id) ? [...rows, preview] : rows
  })

  const matchesSearch = (row: Conversation) =>
    !searchText.value ||
    folded(`${conversationLabel(row)} ${conversationSummary(row)}`).includes(searchText.value)

  /** Adds the user's settings and the club to a search result. Uses the local row if pushes have made it newer. */
  function withLocalState(found: Conversation): Conversation {
    const local = selection.findVisible(found.id)
    const club = account.stewardClubs.find(({ id }) => id === found.club_id)
    // With equal `last_seq` the local row wins. It also wins with a lower one if the user has read
    // further in it than the search result knows. Otherwise the result is used, but `pinned` and
    // `muted` still come from the local row if there is one.
    const newer = local && (local.last_seq >= found.last_seq || local.last_read_seq > found.last_read_seq)
    return {
      ...(newer ? local : found),
      pinned: (local ?? found).pinned,
      muted: (local ?? found).muted,
      club_name: local?.club_name ?? club?.name ?? null,
      club_avatar_url: local?.club_avatar_url ?? club?.avatar_url ?? null,
    }
  }

  // The chat rows without the room. In a steward search, local rows of other kinds must match the
  // text, while the service rows are those the server found, whether or not their local text
  // matches.
  function chatRows(): Conversation[] {
    const matching = chatChannelConversations.value.filter(matchesSearch)
    if (!stewardSearching.value)
      return matching
        .filter((row) => passesFilter(row) || keptInFilter.has(row.id))
        .sort(compareConversations)
    // The user must be the steward in a found row. One in which they are the member belongs to the
    // service channel.
    const found = stewardSearch.stewardSearchConversations.value.filter((row) => isServiceSteward(row))
    // Equal rows are ordered by id, highest first, so that local and found rows mix in a stable
    // order.
    return [...matching.filter(({ kind }) => kind !== 'club_service'), ...found.map(withLocalState)].sort(
      (a, b) => compareConversations(a, b) || b.id - a.id,
    )
  }

  // The service channel has no filters, so it obeys the search alone. Elsewhere the conversation
  // of the active room goes before all others, even pinned ones, but must pass both search and
  // filter.
  const filteredConversations = computed(() => {
    if (channel.value === 'club_service')
      return selection.clubServiceConversations.value.filter(matchesSearch)
    const room = roomConversation.value
    return room && matchesSearch(room) && passesFilter(room) ? [room, ...chatRows()] : chatRows()
  })

  // The summary of a conversation names the people whom the last message mentions. The directory may not know them yet.
  watch(
    () => (expanded.value ? filteredConversations.value.flatMap(mentionedIn) : []),
    (userIds) => lookupPeople(userIds),
    { immediate: true },
  )

  // Without the second condition the button would vanish with the rows it hides, and a steward
  // could not show them again.
  const showStewardConversationsToggle = computed(
    () =>
      chatListShown.value &&
      (visibleConversations.value.some(isStewardSideConversation) ||
        (!showStewardConversations.value && isSteward.value)),
  )
  const showPendingFilter = computed(
    () => showStewardConversationsToggle.value && showStewardConversations.value,
  )
  // Both counts ignore the search text and the filter, so they don't change while the user narrows
  // the list. The room's conversation is not counted.
  const unreadConversationCount = computed(() => chatChannelConversations.value.filter(isUnread).length)
  const pendingConversationCount = computed(() => chatChannelConversations.value.filter(isPending).length)

  // After hiding, nothing may remain that depends on the hidden rows. The pending filter would
  // have lost its button, and an open conversation would no longer be in the list.
  function toggleStewardConversations() {
    showStewardConversations.value = !showStewardConversations.value
    if (showStewardConversations.value) return
    if (filter.value === 'pending') setConversationFilter('all')
    const shown = selection.current.value
    if (shown && isStewardSideConversation(shown)) selection.closeConversation()
  }

  function sectionSearchPlaceholder() {
    if (stewardSearchEnabled.value) return '搜索会话、会员昵称或通行证 ID'
    return section.value === 'messages' ? '搜索会话' : '搜索好友'
  }

  return {
    ...stewardSearch,
    stewardSearchQuery,
    keptInFilter,
    chatChannelConversations,
    filteredConversations,
    roomConversationPending: computed(
      () =>
        channel.value !== 'club_service' &&
        filter.value === 'all' &&
        selection.activeRoom.value !== null &&
        roomConversation.value === null &&
        folded(selection.roomTitle.value).includes(searchText.value),
    ),
    conversationFilter: filter,
    setConversationFilter,
    // True only for a row that stays because it was opened. A kept row that passes the filter
    // again is an ordinary one.
    isKeptInFilter: (row: Conversation) => keptInFilter.has(row.id) && !passesFilter(row),
    showConversationFilters: computed(
      () =>
        chatListShown.value &&
        !stewardSearching.value &&
        (showPendingFilter.value || unreadConversationCount.value > 0 || filter.value !== 'all'),
    ),
    showPendingFilter,
    unreadConversationCount,
    pendingConversationCount,
    canMarkAllRead: computed(() => chatListShown.value && unreadConversationCount.value > 0),
    canResolveAllPending: computed(
      () => chatListShown.value && filter.value === 'pending' && pendingConversationCount.value > 0,
    ),
    showStewardConversationsToggle,
    toggleStewardConversations,
    sectionSearchPlaceholder,
  }
}
