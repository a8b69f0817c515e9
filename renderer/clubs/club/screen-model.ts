import type { ClubGathering } from '@vostrala/api/records/clubs'
import { inject, provide, reactive, ref, shallowRef, watch, type InjectionKey } from 'vue'
import { useTeachingScope, useViewModel } from '../../teaching'
import { useTransientNotice, type NoticeSlot } from '../../ui'
import { useGatheringSharing } from './gathering-sharing'
import { useClubsViewModel } from './model'

function createScreen(notice: NoticeSlot) {
  const model = useViewModel('ClubsView', () => {
    const live = useClubsViewModel()
    return { ...live, ...useGatheringSharing(live.selected, notice) }
  })
  const club = reactive(model)
  const inTour = useTeachingScope() !== null

  notice.follow(() => club.channelError)
  notice.follow(() => club.unseenPurchase)

  /** Opens the form for a room, offers a renewal if the membership has ended, or retries a failed access check. */
  function openRoom() {
    if (inTour || !club.selected || club.banned) return
    if (club.canCreateRoom) return void club.openRoomForm(club.selected)
    if (!club.expiresAt || club.roomAccessLoading) return
    if (!club.roomAccessError) return club.renewMembershipForRoom()
    void retryRoomAccess()
  }

  async function retryRoomAccess() {
    const failed = notice.attempt('未能查询开房资格，请重试')
    notice.show('未能查询开房资格，正在重试', { tone: 'info' })
    await club.refreshRoomAccess()
    if (club.roomAccessError) failed(null)
  }

  /** The club whose invite code is shown; 0 for none. */
  const invitingClub = ref(0)
  /** The gathering that ends if the user, its last member, leaves it. The user is asked to confirm that. */
  const dissolving = shallowRef<ClubGathering | null>(null)
  watch(
    () => club.clubGatherings,
    // Closes the question if the gathering starts or is cancelled meanwhile.
    (listed) => {
      if (!listed?.some(({ id }) => id === dissolving.value?.id)) dissolving.value = null
    },
  )
  const viewingPlayer = ref(0)
  watch(
    () => club.features?.club_referrals,
    () => (invitingClub.value = 0),
  )
  // A link from outside the client can switch the club while a dialog is open. The dialog must then close.
  watch(
    () => club.clubId,
    () => {
      invitingClub.value = viewingPlayer.value = 0
      dissolving.value = null
    },
  )

  return { club, notice, openRoom, invitingClub, dissolving, viewingPlayer }
}

type ClubsScreen = ReturnType<typeof createScreen>

const screenKey: InjectionKey<ClubsScreen> = Symbol('clubs-screen')

/** Creates the state of the clubs page for all its components: the model, live or a tour's, and the open dialogs. */
export function provideClubsScreen(): ClubsScreen {
  const screen = createScreen(useTransientNotice())
  provide(screenKey, screen)
  return screen
}

export const useClubsScreen = (): ClubsScreen => inject(screenKey)!
