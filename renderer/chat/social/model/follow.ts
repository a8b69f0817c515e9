import { watch, type Ref } from 'vue'
import { useWorkspace } from '../../../core/workspace'
import { openClubChannel } from './club-channel'
import type { Selection } from './selection'

/** The layer goes where the user goes: into the room that they enter, and to the club that they look at. */
export function followRoomAndClub(selection: Selection, onClubsPage: Readonly<Ref<boolean>>): void {
  const { activeRoom, expanded, section, channel, loading, skipInitialSelection } = selection
  const workspace = useWorkspace()
  const pickedClub = () => (onClubsPage.value ? workspace.selectedClub : 0)
  /** How the drawer stood before the first of the rooms that followed each other. */
  let savedExpanded: boolean | undefined

  function enterRoom(first: boolean) {
    if (first) savedExpanded = expanded.value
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

  watch(
    [() => activeRoom.value?.id ?? 0, pickedClub, loading],
    ([roomId, clubId, isLoading], [previousRoomId, , wasLoading]) => {
      const overtaken = wasLoading && !isLoading && skipInitialSelection.value
      if (overtaken) skipInitialSelection.value = false
      else selection.moves.end()

      if (roomId) {
        if (roomId !== previousRoomId) enterRoom(!previousRoomId)
        return
      }
      if (previousRoomId && !leaveRoom()) return
      if (isLoading || overtaken || !clubId) return
      void openClubChannel(selection, clubId, () => !activeRoom.value && pickedClub() === clubId)
    },
    { immediate: true },
  )
}
