/*
 * Assembles the social view's model from composables that share one selection. The layer is
 * created first, because the selection needs its `expanded` and `isEngaged`; the selection then
 * goes to the parts that read or change it, and some of those also take the results of earlier
 * parts. All results are spread into one flat object, in which a later key replaces an earlier one
 * of the same name.
 */
import type { Conversation } from '@vostrala/api/records/chat'
import { computed, type Ref } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { gameName } from '../../../core/catalog'
import { displayName, isOnline, presenceText } from '../../../people'
import { useNow, useToday } from '../../../ui'
import { useVoice } from '../../../voice'
import {
  conversationLabel,
  conversationSummary,
  hasMention,
  isFutureTime,
  isServiceSteward,
} from '../../model'
import { useBlocks } from './blocks'
import { attentionMark, channelOf, iconOf, initial, kindOf, timeOf } from './channels'
import { listJoinedChannels, reportPreviews } from './club-channel'
import { useFirstLoad } from './first-load'
import { useFlashes } from './flashes'
import { followRoomAndClub } from './follow'
import { useFriends, useFriendsLoad } from './friends'
import { useLayer, type SocialEmit, type SocialProps } from './layer'
import { useConversationList } from './list'
import { useNavigation } from './navigation'
import { useOpening } from './opening'
import { useOwnPresence } from './own-presence'
import { useRequests } from './requests'
import { useRowActions } from './row-actions'
import { useSelection } from './selection'
import { useStage } from './stage'

/** The live model of `SocialView`, from sign-in to sign-out. `headerMinimum` is the width that its header needs. */
export function useSocialModel(props: SocialProps, emit: SocialEmit, headerMinimum: Ref<number>) {
  // `useRoute` and `useRouter` work by injection, so this function has to run synchronously in a
  // component's setup.
  const route = useRoute()
  const onClubsPage = computed(() => route.name === 'clubs')

  const layer = useLayer(props, emit, headerMinimum)
  const selection = useSelection(layer.expanded, layer.isEngaged)
  const { chat, activeRoom, section, visibleConversations } = selection
  // `fullscreenMode` is passed as a getter. Its bare value would be read once, here, and later
  // changes would go unnoticed.
  followRoomAndClub(selection, onClubsPage, () => props.fullscreenMode)
  const stage = useStage(selection)
  listJoinedChannels(selection)
  reportPreviews(selection, stage.watchedId)
  const navigation = useNavigation(selection, layer.isCursorInComposer)
  const list = useConversationList(selection)
  const friends = useFriends(selection)
  const presence = useOwnPresence(selection.notice)
  const firstLoad = useFirstLoad(selection, onClubsPage, presence.loadPresence)

  /** Changes at midnight, so that a list left open overnight doesn't show yesterday's messages as today's. */
  const today = useToday()
  const now = useNow()
  const friendsLoad = useFriendsLoad()
  // Each section shows its own list's state. Friends that are loading or have failed must not look like "no friends".
  const shownLoad = computed(() => (section.value === 'friends' ? friendsLoad : firstLoad))

  // `selection` brings its own `loading`, and the computed further down replaces it for the view,
  // so it has to stay below the spread. Parts that were given `selection` itself still use the
  // original ref.
  return {
    ...layer,
    ...selection,
    ...stage,
    ...navigation,
    ...list,
    ...useOpening(selection, list, navigation.handleSocialNavigation),
    ...useRowActions(selection, list),
    ...useFlashes(),
    ...friends,
    ...useRequests(),
    ...useBlocks(),
    ...presence,
    loading: computed(() => shownLoad.value.loading.value),
    error: computed(() => shownLoad.value.error.value),
    // Looks up the loader at the time of the call, so it retries the list of the section that is
    // open then.
    retryLoad: () => shownLoad.value.retryLoad(),

    collapseSocial() {
      layer.expanded.value = false
      // Without this, a friend's name would still be in editing when the layer is expanded again.
      friends.renaming.value = null
    },
    visibleUnread: computed(() => chat.unreadCount({ roomId: activeRoom.value?.id ?? null })),
    channelAttention: computed(() =>
      attentionMark(visibleConversations.value.filter((row) => channelOf(row) !== 'club_service')),
    ),
    memberServiceAttention: computed(() => attentionMark(selection.clubServiceConversations.value)),
    teachingChatOpen: false,
    voice: useVoice(),
    router: useRouter(),

    displayName,
    isOnline,
    presenceText,
    gameName,
    conversationLabel,
    conversationSummary,
    hasMention,
    isServiceSteward,
    serviceMemberOnline: (row: Conversation) => chat.serviceMemberOnline(row),
    // `now.value` is read during the call, so a template that calls this is rendered again when
    // the clock changes, and the pause ends on screen without new data.
    clubServiceAIPaused: (time: string | null) => isFutureTime(time, now.value),
    iconOf,
    kindOf,
    initial,
    // The inner `timeOf` is the imported function, not this property, so nothing recurses.
    timeOf: (time: string | null) => timeOf(time, today.value),
  }
}
