import type { Conversation } from '@vostrala/api/records/chat'
import { ref, watch } from 'vue'
import type { SocialNavigation } from '../../../../bridge'
import { accountEpoch, useAccount, useLatest } from '../../../core/data'
import { isServiceKind } from '../../model'
import { openStewardConversation } from '../../store'
import { channelOf, isActiveRoom } from './channels'
import { isPending, isUnread, type ConversationList } from './list'
import type { Selection } from './selection'
import type { StewardSearchMember } from './steward-search'

const OPEN_FAILED = '打开管家会话失败'

/** Opens a conversation when the user clicks a row of the list, or a member whom the steward search has found. */
export function useOpening(
  selection: Selection,
  list: ConversationList,
  navigate: (request: SocialNavigation) => void,
) {
  const { chat, search } = selection
  const account = useAccount()

  /** Opens a search result. It must be added to the chat store first, which only shows what it knows. */
  function openFound(row: Conversation) {
    const open = chat.beginClubServiceOpen()
    try {
      if (!open.register(row)) return selection.notice.show(OPEN_FAILED, { about: OPEN_FAILED })
    } finally {
      open.finish()
    }
    navigate({ view: 'messages', conversationId: row.id, conversationKind: 'club_service' })
  }

  function selectConversation(row: Conversation) {
    if (isActiveRoom(row)) return selection.openRoomChannel()
    selection.overtakeLoad()
    if (list.stewardSearchConversations.value.some(({ id }) => id === row.id)) return openFound(row)

    selection.moves.end()
    if (list.conversationFilter.value !== 'all' && (isUnread(row) || isPending(row)))
      list.keptInFilter.add(row.id)
    selection.selectedId.value = row.id
    selection.channel.value = channelOf(row)
    if (!isServiceKind(row.kind)) search.value = ''
    selection.expanded.value = true
  }

  const startingStewardConversation = ref(false)
  const starts = useLatest()
  watch(
    [list.stewardSearchQuery, accountEpoch],
    () => {
      starts.end()
      startingStewardConversation.value = false
    },
    { flush: 'sync' },
  )

  async function startStewardConversation({ clubId, userId }: StewardSearchMember) {
    const findClub = () => account.stewardClubs.find(({ id }) => id === clubId)
    const club = findClub()
    if (!club || !list.stewardSearchQuery.value || startingStewardConversation.value) return
    const start = starts.begin()
    const move = selection.moves.begin()
    const valid = () => !start.aborted && !move.aborted && !!findClub()
    startingStewardConversation.value = true
    const failed = selection.notice.attempt(OPEN_FAILED)
    try {
      const conversationId = await openStewardConversation(club, userId, valid)
      if (!conversationId || !valid()) return
      search.value = ''
      navigate({ view: 'messages', conversationId, conversationKind: 'club_service', focusComposer: true })
    } catch (failure) {
      if (valid()) failed(failure)
    } finally {
      if (!start.aborted) startingStewardConversation.value = false
    }
  }

  return { selectConversation, startingStewardConversation, startStewardConversation }
}
