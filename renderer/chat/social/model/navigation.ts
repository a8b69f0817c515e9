import { nextTick, onMounted, onScopeDispose, shallowRef, watch } from 'vue'
import type { SocialNavigation } from '../../../../bridge'
import { bridge } from '../../../core/bridge'
import { accountEpoch } from '../../../core/data'
import { channelOf, isActiveRoom } from './channels'
import type { Selection } from './selection'

/** Resolves when the open dialog has closed. The player's card asks for the composer while it still has the focus. */
function modalClosed(): Promise<unknown> | undefined {
  const modal = document.querySelector('dialog:modal')
  if (modal) return new Promise((resolve) => modal.addEventListener('close', resolve, { once: true }))
}

/** Handles the requests of other pages, the tray and notifications to show something in the layer. */
export function useNavigation(selection: Selection, isCursorInComposer: () => boolean) {
  const { section, channel, search, selectedId, expanded, current, focusRequest } = selection
  const chatPanel = shallowRef<{ focusComposer: () => unknown } | null>(null)

  /**
   * Whether the user has begun to write since they pressed the button that sent the request. The button took the focus
   * from the composer, so a cursor there is new. False for requests from outside the page, such as a notification: they
   * set neither `focusComposer` nor `accountEpoch`.
   */
  const isLate = ({ focusComposer, accountEpoch: sender }: SocialNavigation) =>
    selection.isEngaged.value && isCursorInComposer() && (focusComposer || sender !== undefined)

  function handleSocialNavigation(request: SocialNavigation) {
    // When `whenFree` opens the conversation, the user may be typing to somebody else, so the cursor doesn't move.
    if (isLate(request)) selection.whenFree(() => navigate(request, false))
    // If the user was writing when they clicked a notification, the cursor moves to the new conversation.
    else navigate(request, request.focusComposer || (!!request.conversationId && isCursorInComposer()))
  }

  function navigate(request: SocialNavigation, takesCursor: boolean) {
    const { view, conversationId: id, conversationKind, roomId } = request
    if (roomId && roomId !== selection.activeRoom.value?.id) return
    const target = id ? (selection.findPreview(id) ?? selection.findVisible(id)) : undefined
    if (conversationKind && target?.kind !== conversationKind) return

    if (id || roomId) {
      selection.overtakeLoad()
      selection.moves.end()
    }
    focusRequest.value = takesCursor ? request : null
    if (roomId || (target && isActiveRoom(target))) return selection.openRoomChannel()

    if (view === 'messages' || view === 'friends') section.value = view
    if (id) {
      section.value = 'messages'
      selectedId.value = id
      if (channel.value !== channelOf(target)) search.value = ''
      channel.value = channelOf(target)
    }
    expanded.value = true
  }

  let unsubscribe: (() => void) | undefined
  onMounted(() => {
    const epoch = accountEpoch.value
    unsubscribe = bridge().social.onNavigate((request = {}) => {
      if (epoch === accountEpoch.value && (request.accountEpoch ?? epoch) === epoch)
        handleSocialNavigation(request)
    })
  })
  onScopeDispose(() => unsubscribe?.())

  watch(
    [chatPanel, current, focusRequest, expanded],
    async ([panel, shown, request, open]) => {
      if (!panel || !shown || !request || !open) return
      if (request.roomId ? shown.room_id !== request.roomId : shown.id !== request.conversationId) return
      // The composer can't get the focus until the stage around it is visible.
      await nextTick()
      await new Promise(requestAnimationFrame)
      await modalClosed()
      if (focusRequest.value !== request || current.value !== shown) return
      chatPanel.value?.focusComposer()
      focusRequest.value = null
    },
    { flush: 'post' },
  )

  return { chatPanel, handleSocialNavigation }
}
