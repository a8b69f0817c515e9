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

  /** What the button does depends on whether the user may open rooms, may not any more, or nobody could tell. */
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
  /** The user is the last one in it, and is asked before it goes. */
  const dissolving = shallowRef<ClubGathering | null>(null)
  watch(
    () => club.clubGatherings,
    // It may begin or be cancelled while the user is still asked.
    (listed) => {
      if (!listed?.some(({ id }) => id === dissolving.value?.id)) dissolving.value = null
    },
  )
  const viewingPlayer = ref(0)
  watch(
    () => club.features?.club_referrals,
    () => (invitingClub.value = 0),
  )
  // A link from outside turns the page to another club under an open dialog.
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

/** The page's one model, live or a tour's, and what only its screen knows; for the page and all its regions. */
export function provideClubsScreen(): ClubsScreen {
  const screen = createScreen(useTransientNotice())
  provide(screenKey, screen)
  return screen
}

export const useClubsScreen = (): ClubsScreen => inject(screenKey)!
