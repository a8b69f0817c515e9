import { computed, onMounted, ref, watch, type Ref } from 'vue'
import { useAccount, useLatest } from '../../../core/data'
import { lookupPeople } from '../../../core/directories'
import { socketReady } from '../../../core/socket'
import { useWorkspace } from '../../../core/workspace'
import { friendList, refreshFriendsAndRequests } from '../../../people'
import { failureText } from '../../../ui'
import { channelOf, isStewardSideConversation } from './channels'
import { openClubChannel } from './club-channel'
import type { Selection } from './selection'

/** Loads the conversations when the layer appears, and selects one unless something is selected already. */
export function useFirstLoad(
  selection: Selection,
  onClubsPage: Readonly<Ref<boolean>>,
  loadPresence: () => Promise<void>,
) {
  const { chat, loading, channel, selectedId, visibleConversations, skipInitialSelection } = selection
  /** The last failure. Its text disappears when a list arrives, which may also happen without a retry. */
  const failed = ref({ text: '', listsBefore: 0 })
  const error = computed(() => (failed.value.listsBefore === chat.wholeLoads ? failed.value.text : ''))
  const stay = useLatest().begin()
  const free = () => !stay.aborted && !skipInitialSelection.value

  async function load(work: () => Promise<unknown>) {
    const listsBefore = chat.wholeLoads
    failed.value = { text: '', listsBefore }
    loading.value = true
    try {
      await work()
    } catch (failure) {
      if (!stay.aborted) failed.value = { text: failureText(failure, '社交信息加载失败'), listsBefore }
    } finally {
      loading.value = false
    }
  }

  function lookUpEverybody() {
    const ids = visibleConversations.value.flatMap((row) => [
      row.peer_user_id,
      row.service_member_user_id,
      row.last_sender_user_id ?? 0,
    ])
    lookupPeople([...ids, ...friendList.value.map(({ user_id }) => user_id)].filter(Boolean))
  }

  async function selectFirst() {
    const { selectedClub } = useWorkspace()
    const { myClubs } = useAccount()
    const membership = myClubs.find(({ club_id }) => club_id === selectedClub)
    const listed =
      selection.findClubChannel(selectedClub) ??
      (membership ? undefined : visibleConversations.value.find(({ kind }) => kind === 'club'))
    if (listed) {
      selectedId.value = listed.id
      return
    }

    const club = membership ?? myClubs[0]
    if (club && !onClubsPage.value && !selection.activeRoom.value)
      await openClubChannel(selection, club.club_id)
    if (!free() || selectedId.value) return
    const first = visibleConversations.value.find(
      (row) =>
        row.kind !== 'room' && (selection.showStewardConversations.value || !isStewardSideConversation(row)),
    )
    selectedId.value = first?.id ?? 0
  }

  onMounted(() => {
    // This isn't awaited, so that the conversations load at the same time.
    void loadPresence()
    return load(async () => {
      await chat.hydrate()
      if (!stay.aborted) lookUpEverybody()
      if (free() && !selectedId.value && selection.section.value === 'messages') await selectFirst()
      if (free() && channel.value !== 'room')
        channel.value = channelOf(selection.findVisible(selectedId.value))
    })
  })

  function retryLoad() {
    void loadPresence()
    return load(() => Promise.all([chat.hydrate(), refreshFriendsAndRequests(true)]))
  }
  watch(socketReady, (ready) => void (ready && error.value && retryLoad()))

  return { loading, error, retryLoad }
}
