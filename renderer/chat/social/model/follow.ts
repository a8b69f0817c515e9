import { watch, type Ref } from 'vue'
import { useWorkspace } from '../../../core/workspace'
import { openClubChannel } from './club-channel'
import type { Selection } from './selection'

/**
 * The layer goes where the user goes: into the room that they enter, and to the club that they look at. In a narrow
 * window it would cover the room that has just opened, and so stays as it is.
 */
export function followRoomAndClub(
  selection: Selection,
  onClubsPage: Readonly<Ref<boolean>>,
  isNarrow: () => boolean,
): void {
  const { activeRoom, expanded, section, channel, loading, skipInitialSelection } = selection
  const workspace = useWorkspace()
  const pickedClub = () => (onClubsPage.value ? workspace.selectedClub : 0)
  /** How the drawer stood before the first of the rooms that followed each other. */
  let savedExpanded: boolean | undefined

  function enterRoom(roomId: number) {
    if (activeRoom.value?.id !== roomId || isNarrow()) return
    channel.value = 'room'
    section.value = 'messages'
    expanded.value = true
  }

  /** False when the user was looking at something else, which then stays. */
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
      // While the user writes, a conversation may be waiting in `whenFree` for the end of that, and `moves.end` would drop
      // it. The next one that has to wait takes its place by itself.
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
