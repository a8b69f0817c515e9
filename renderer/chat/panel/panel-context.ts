import type { ChatMessage } from '@vostrala/api/records/chat'
import { computed, inject, provide, proxyRefs, type InjectionKey } from 'vue'
import { useViewModel } from '../../teaching'
import type { StewardToolStep } from '../store'
import { useConversationView } from './conversation-view'
import type { ChatPanelProps } from './subject'

const panelKey: InjectionKey<ReturnType<typeof createPanel>> = Symbol('chat panel')

function createPanel(props: ChatPanelProps) {
  /** Absent inside a tour, which shows nothing that only the live model knows. */
  let live: ReturnType<typeof useConversationView> | undefined
  const model = proxyRefs(
    useViewModel('ChatPanel', () => (live = useConversationView(props)), {
      props: props as unknown as Record<string, unknown>,
    }),
  )

  // A tour's `chat` may come without conversations.
  const conversation = computed(() => model.chat.conversations?.find(({ id }) => id === props.conversationId))
  // Each fact by itself: the row is replaced with every message, which must not draw all the others again.
  const isService = computed(() => conversation.value?.kind === 'club_service')
  const clubName = computed(() => conversation.value?.club_name)
  const clubPicture = computed(() => conversation.value?.club_avatar_url)

  return {
    props,
    model,
    isLive: live !== undefined,
    isService,
    clubId: computed(() => Number(conversation.value?.club_id) || 0),
    stewardName: computed(() => `${clubName.value ?? ''}管家`),
    /** The directory knows a club only once a page about clubs has named it. */
    clubLook: computed(() => ({ name: clubName.value, avatar_url: clubPicture.value })),
    /** The user is the member whom this conversation serves. */
    isServed: computed(() => conversation.value?.service_member_user_id === model.me),
    latestPage: computed(() => live?.latestPage.value ?? 'settled'),
    isNews: (message: ChatMessage) =>
      live !== undefined && message.seq > live.historyEnd.value && !live.isMine(message),
    missesLatest: computed(() => live?.missesLatest.value ?? false),
    resumeLatest: () => live?.resumeLatest(),
    liveToolSteps: computed((): readonly StewardToolStep[] =>
      live && isService.value ? live.chat.stewardToolSteps(props.conversationId) : [],
    ),
  }
}

/**
 * The panel is drawn by several components that read one model, so that each is drawn again for its own reasons only:
 * a key press for the composer, a new message for one row.
 */
export function providePanel(props: ChatPanelProps) {
  const panel = createPanel(props)
  provide(panelKey, panel)
  return panel
}

export const usePanel = () => inject(panelKey)!
