/*
 * Builds the card of the player whose id is in the props. The person is looked up once for each
 * call, so another player needs a new model. The actions here only set refs of this model.
 */
import type { PlayerCard } from '@vostrala/api/records/social'
import { computed, ref } from 'vue'
import type { TeachingContext } from '../../teaching'
import { demoWornTitle } from '../demo/growth'
import { demoPerson, ORANGE } from '../demo/people'
import type { DemoMembers } from '../scope/world'
import type { SoftwareDemo } from './demo'

export function playerDialog(
  { world }: SoftwareDemo,
  props: TeachingContext['props'],
): DemoMembers<'PlayerDialog'> {
  const { guarded, session } = world
  // A missing id becomes NaN. When the lookup finds nobody, as for 77 in the tests, the card is
  // that of `ORANGE`.
  const person = demoPerson(Number(props?.userId)) ?? demoPerson(ORANGE)!
  // The profile and `wornMedals` share this array, so both show the same title.
  const worn = [demoWornTitle()]
  const profile: PlayerCard = {
    player: { ...person, host_rating: 4.9, host_rating_count: 12 },
    totals: { exp: 1440, minutes: 1440, rooms_played: 18 },
    medal_displays: worn,
    blocked: false,
  }
  const passportCopied = ref(false)
  const composing = ref(false)
  const friendSent = ref(false)

  return {
    visible: ref(true),
    profile: ref(profile),
    loadError: ref(''),
    actionError: ref(''),
    busy: ref(false),
    isMe: computed(() => person.id === session.id),
    wornMedals: ref(worn),
    showRatings: ref(false),
    rated: ref(false),
    ratings: ref([]),
    reputation: ref(null),
    passportCopied,
    copyPassportId: guarded(() => void (passportCopied.value = true)),
    composing,
    friendMessage: ref(''),
    friendSent,
    sendFriendRequest: guarded(() => {
      // Marks the request as sent and closes the message form together.
      friendSent.value = true
      composing.value = false
    }),
    confirmBlock: ref(false),
  }
}
