import type { Conversation } from '@vostrala/api/records/chat'
import { computed, reactive, ref, shallowRef } from 'vue'
import type { TeachingContext } from '../../teaching'
import { demoName, demoPerson, ORANGE, WOOD } from '../demo/people'
import { gameLogo } from '../demo/pictures'
import { quietNotice } from '../scope/look-alikes'
import type { DemoMembers, TourWorld } from '../scope/world'

const kinds: Partial<Record<Conversation['kind'], { text: string; icon: string }>> = {
  direct: { text: '私聊', icon: 'user' },
  club: { text: '俱乐部', icon: 'club' },
}
const lower = (text: string) => text.toLocaleLowerCase('zh-CN')

export function socialView(world: TourWorld, { props = {} }: TeachingContext): DemoMembers<'SocialView'> {
  const { presentation, activeRoom, conversations, guarded } = world
  const { room, club, direct } = conversations
  const { chatOpen } = world.state

  const friends = [ORANGE, WOOD].map((id) => ({
    ...demoPerson(id),
    user_id: id,
    presence: 'online',
    remark: '',
    group_name: '我的好友',
  }))

  const outside = presentation.profileCard.value ? direct : club
  const first = presentation.overview.value ? outside : room
  const current = shallowRef<Conversation | null>(first)
  const channelOf = ({ kind }: Conversation) => (kind === 'room' ? 'room' : 'chat')
  const channel = ref(channelOf(first))
  const section = ref('messages')
  const search = ref('')

  const selectConversation = guarded((conversation: Conversation) => {
    section.value = 'messages'
    channel.value = channelOf(conversation)
    current.value = conversation
    chatOpen.value = true
  })
  const openChannel = (name: string) =>
    guarded(() => {
      section.value = 'messages'
      channel.value = name
      current.value = null
      search.value = ''
      chatOpen.value = true
    })

  function conversationLabel({ kind, peer_user_id, club_name }: Conversation) {
    if (kind === 'direct') return demoName(peer_user_id)
    return kind === 'club' ? club_name : world.room.value.title
  }
  const conversationSummary = ({ kind }: Conversation) =>
    kind === 'room' ? '在河边建个小镇吧！' : '周末一起玩，提前在这里联系'
  const filteredConversations = computed(() => {
    if (channel.value === 'club_service') return []
    const wanted = lower(search.value.trim())
    return (activeRoom.value ? [room, club, direct] : [club, direct]).filter((conversation) =>
      lower(`${conversationLabel(conversation)} ${conversationSummary(conversation)}`).includes(wanted),
    )
  })

  const currentRoomActive = computed(() => current.value?.kind === 'room')

  return {
    expanded: computed(() => !props.fullscreenMode || chatOpen.value),
    teachingChatOpen: chatOpen,
    expandSocial: guarded(() => void (chatOpen.value = true)),
    collapseSocial: guarded(() => void (chatOpen.value = false)),
    recordSocialInteraction() {},
    isMac: presentation.isMac,
    panelWidth: presentation.socialWidth,
    minWidth: ref(280),
    maxWidth: ref(760),

    section,
    selectSection: guarded((name: string) => {
      section.value = name
      current.value = null
      search.value = ''
    }),
    channel,
    openChatList: openChannel('chat'),
    openStewardChannel: openChannel('club_service'),
    search,
    sectionSearchPlaceholder: () => (section.value === 'friends' ? '搜索好友' : '搜索会话'),
    notice: quietNotice(),

    filteredConversations,
    conversationLabel,
    conversationSummary,
    kindOf: ({ kind }: Conversation) => kinds[kind]?.text ?? '房间',
    iconOf: ({ kind }: Conversation) => kinds[kind]?.icon ?? 'door',
    initial: (text: string) => text.charAt(0),
    timeOf: () => '刚刚',
    hasMention: () => false,
    isKeptInFilter: () => false,
    isServiceSteward: () => false,
    serviceMemberOnline() {},

    current,
    selectConversation,
    closeConversation: guarded(() => {
      current.value = null
      if (channel.value === 'room') channel.value = 'chat'
    }),
    chat: { isTemporary: () => false },
    currentDirectPeer: computed(() => (current.value?.kind === 'direct' ? direct.peer_user_id : 0)),

    openRoomChannel: () => activeRoom.value && selectConversation(room),
    roomSelected: computed(
      () => activeRoom.value !== null && section.value === 'messages' && currentRoomActive.value,
    ),
    currentRoomActive,
    activeRoomDetail: computed(() => (activeRoom.value ? world.room.value : null)),
    roomGameLogo: computed(() => (activeRoom.value ? gameLogo : '')),
    roomSocial: reactive({ members: world.roster, isHost: world.isHost }),

    friendList: ref(friends),
    filteredFriends: ref(presentation.overview.value ? friends : []),
    friendGroups: ref([['我的好友', friends]]),
    startChat: guarded(() => {
      search.value = ''
      selectConversation(direct)
    }),
    isOnline: (presence: string) => presence === 'online',
    presenceText: () => '在线',
    presenceLoaded: ref(true),
    preferences: ref({ presence_visible: true }),
    incomingRequests: ref([]),
    outgoingRequests: ref([]),
  }
}
