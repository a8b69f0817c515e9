import { nextTick, onMounted, onScopeDispose, shallowRef, watch } from 'vue'
import type { SocialNavigation } from '../../../../bridge'
import { bridge } from '../../../core/bridge'
import { accountEpoch } from '../../../core/data'
import { channelOf, isActiveRoom } from './channels'
import type { Selection } from './selection'

/** The player's card asks for the composer while it is still open, and a modal dialog keeps the focus to itself. */
function modalClosed(): Promise<unknown> | undefined {
  const modal = document.querySelector('dialog:modal')
  if (modal) return new Promise((resolve) => modal.addEventListener('close', resolve, { once: true }))
}

/** Serves the requests by which other screens, the tray and notices lead into the layer. */
export function useNavigation(selection: Selection, isCursorInComposer: () => boolean) {
  const { section, channel, search, selectedId, expanded, current, focusRequest } = selection
  const chatPanel = shallowRef<{ focusComposer: () => unknown } | null>(null)

  /**
   * A button of this page has taken the cursor out of the composer. If it is back, the user has begun to write while
   * the server was slow. Requests from outside the page, such as a press on a message's card, name no sender.
   */
  const isLate = ({ focusComposer, accountEpoch: sender }: SocialNavigation) =>
    selection.isEngaged.value && isCursorInComposer() && (focusComposer || sender !== undefined)

  function handleSocialNavigation(request: SocialNavigation) {
    // Whoever has just sent one message may already begin the next, which isn't for the conversation that opens then.
    if (isLate(request)) selection.whenFree(() => navigate(request, false))
    // On the way from a card the cursor stays in the composer.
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
      // The composer takes no focus before the stage around it has become visible.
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
