import { watch, type Ref } from 'vue'
import { useWorkspace } from '../../../core/workspace'
import { openClubChannel } from './club-channel'
import type { Selection } from './selection'

/**
 * Shows the conversation of the room that the user enters, and the channel of the club that they are looking at. In a
 * narrow window, the layer stays as it is when a room opens, because it would cover the room.
 */
export function followRoomAndClub(
  selection: Selection,
  onClubsPage: Readonly<Ref<boolean>>,
  isNarrow: () => boolean,
): void {
  const { activeRoom, expanded, section, channel, loading, skipInitialSelection } = selection
  const workspace = useWorkspace()
  const pickedClub = () => (onClubsPage.value ? workspace.selectedClub : 0)
  /** Whether the drawer was open before the user entered a room, or the first of several rooms in a row. */
  let savedExpanded: boolean | undefined

  function enterRoom(roomId: number) {
    if (activeRoom.value?.id !== roomId || isNarrow()) return
    channel.value = 'room'
    section.value = 'messages'
    expanded.value = true
  }

  /** Returns false if the user was looking at another conversation, which then stays on screen. */
  function leaveRoom(): boolean {
    const shown = section.value === 'messages' && channel.value === 'room'
    if (shown) selection.reselectAfterRoom()
    if (shown && savedExpanded === false) expanded.value = false
    savedExpanded = undefined
    return shown
  }

  function openPickedClub() {
    const clubId = pickedClub()
    if (clubId) void openClubChannel(selection, clubId, () => !activeRoom.value && pickedClub() === clubId)
  }

  watch(
    [() => activeRoom.value?.id ?? 0, pickedClub, loading],
    ([roomId, , isLoading], [previousRoomId, , wasLoading]) => {
      const overtaken = wasLoading && !isLoading && skipInitialSelection.value
      if (overtaken) skipInitialSelection.value = false
      // When the room or the club changes, a conversation that is still being opened is dropped. While the user is
      // writing, a conversation may wait in `whenFree`. It must stay until another call of `whenFree` replaces it.
      else if (!selection.isEngaged.value) selection.moves.end()

      if (roomId) {
        if (!previousRoomId) savedExpanded = isNarrow() ? undefined : expanded.value
        if (roomId !== previousRoomId) selection.whenFree(() => enterRoom(roomId))
        return
      }
      const follow = () => !isLoading && !overtaken && openPickedClub()
      if (previousRoomId) selection.whenFree(() => leaveRoom() && follow())
      else follow()
    },
    { immediate: true },
  )
}
