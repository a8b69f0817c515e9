import type { ChatMessage } from '@vostrala/api/records/chat'
import { computed, inject, provide, proxyRefs, type InjectionKey } from 'vue'
import { useViewModel } from '../../teaching'
import type { StewardToolStep } from '../store'
import { useConversationView } from './conversation-view'
import type { ChatPanelProps } from './subject'

const panelKey: InjectionKey<ReturnType<typeof createPanel>> = Symbol('chat panel')

function createPanel(props: ChatPanelProps) {
  /** Undefined inside a tour, which shows nothing that needs the live model. */
  let live: ReturnType<typeof useConversationView> | undefined
  const model = proxyRefs(
    useViewModel('ChatPanel', () => (live = useConversationView(props)), {
      props: props as unknown as Record<string, unknown>,
    }),
  )

  // A tour's `chat` may come without conversations.
  const conversation = computed(() => model.chat.conversations?.find(({ id }) => id === props.conversationId))
  // One `computed` for each field: every new message replaces `conversation`, which must not redraw all rows.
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
    /** The club's name and picture. The directory may lack them: it only learns of clubs from pages about clubs. */
    clubLook: computed(() => ({ name: clubName.value, avatar_url: clubPicture.value })),
    /** Whether the user is the member whom this service conversation is for. */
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
 * Provides one model to all components of the panel. The panel is split into components so that each is only redrawn
 * when its own data changes: the composer at a key press, one row for a new message.
 */
export function providePanel(props: ChatPanelProps) {
  const panel = createPanel(props)
  provide(panelKey, panel)
  return panel
}

export const usePanel = () => inject(panelKey)!
