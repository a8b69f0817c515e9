/*
 * Joins the parts of the clubs page into the one object that its view reads. All parts get the
 * same `page`, and so share the selected club, the ban and the message in `channelError`. The
 * membership flow is built after conversations and room creation because it continues with their
 * functions once a membership is active. Gift codes in turn need the finished flow.
 */
import { computed, reactive } from 'vue'
import { bridge } from '../../../core/bridge'
import { featureFlags } from '../../../core/data'
import { formatDate, formatMonthDayTime } from '../../../core/format'
import { failureText } from '../../../ui'
import { useClubPage } from './club-page'
import { useClubConversations } from './conversations'
import { useClubEvents } from './events'
import { useClubGatherings } from './gatherings'
import { useGiftCodes } from './gift-codes'
import type { ClubsMembers } from './members'
import { useMembership } from './membership'
import { useRoomCreation } from './room-creation'
import { useClubRooms } from './rooms'

/** The model of the clubs page. It follows the route from club to club. */
export function useClubsViewModel() {
  const page = useClubPage()
  const conversations = useClubConversations(page)
  const creation = useRoomCreation(page)
  // A goal is a key here: a user who wanted a room gets the room form after paying, and one who
  // wanted to check in gets that conversation.
  const membership = useMembership(page, {
    'create-room': creation.openAfterPurchase,
    checkin: conversations.openCheckinConversation,
  })

  /** Opens the conversation in which members check in. Other users are offered a membership first. */
  function openCheckin() {
    // Checked before the membership, so a banned user, or one at a club without check-ins, isn't
    // offered a purchase that leads nowhere.
    if (!page.selected.value || page.banned.value || !featureFlags.club_checkins) return
    if (page.membershipActive()) return conversations.openCheckinConversation()
    membership.want('checkin')
  }

  const { router, session, railClubs, clubId, detail, listing, selected } = page
  return {
    router,
    session,
    railClubs,
    showClubRail: computed(() => railClubs.value.length > 1),
    clubId,
    // Changes only the route; the parts react to the new `clubId` by themselves.
    openClub: (id: number) => router.push({ path: '/clubs', query: { club: String(id) } }),
    loading: listing.loading,
    error: listing.errorText,
    detailQuery: reactive(detail),
    selected,
    joinedClub: page.joinedClub,
    banned: page.banned,
    channelError: page.channelError,
    // A failure goes into the message that the steps also use, so the next step to start clears
    // it.
    openLink: (url: string) =>
      bridge()
        .app.openExternal(url)
        .catch((failure) => (page.channelError.value = failureText(failure, '链接打开失败'))),
    openCheckin,
    features: featureFlags,
    date: formatDate,
    dateTime: formatMonthDayTime,
    ...conversations.members,
    ...creation.members,
    ...membership.members,
    ...useGiftCodes(page, membership),
    ...useClubEvents(page),
    ...useClubRooms(page),
    ...useClubGatherings(page),
  } satisfies ClubsMembers
}
