import { nextTick, onMounted, onScopeDispose, shallowRef, watch } from 'vue'
import type { SocialNavigation } from '../../../../bridge'
import { bridge } from '../../../core/bridge'
import { accountEpoch } from '../../../core/data'
import { channelOf } from './channels'
import type { Selection } from './selection'

/** The player's card asks for the composer while it is still open, and a modal dialog keeps the focus to itself. */
function modalClosed(): Promise<unknown> | undefined {
  const modal = document.querySelector('dialog:modal')
  if (modal) return new Promise((resolve) => modal.addEventListener('close', resolve, { once: true }))
}

/** Serves the requests by which other screens, the tray and notices lead into the layer. */
export function useNavigation(selection: Selection) {
  const { section, channel, search, selectedId, expanded, current, focusRequest } = selection
  const chatPanel = shallowRef<{ focusComposer: () => unknown } | null>(null)

  function handleSocialNavigation(request: SocialNavigation) {
    const { view, conversationId: id, conversationKind, roomId } = request
    if (roomId && roomId !== selection.activeRoom.value?.id) return
    const target = id ? (selection.findPreview(id) ?? selection.findVisible(id)) : undefined
    if (conversationKind && target?.kind !== conversationKind) return

    if (id || roomId) selection.overtakeLoad()
    selection.moves.end()
    focusRequest.value = request.focusComposer ? request : null
    if (roomId || target?.kind === 'room') return selection.openRoomChannel()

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
