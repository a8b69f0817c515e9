import type { RoomMember } from '@vostrala/api/records/rooms'
import { reactive, ref } from 'vue'
import { demoName, SELF } from '../demo/people'
import { ROOM } from '../demo/room'
import { refused } from '../scope/guards'
import { quietNotice } from '../scope/look-alikes'
import type { DemoMembers, TourWorld } from '../scope/world'

export function roomView({ state, voice, roster, isHost, guarded }: TourWorld): DemoMembers<'RoomView'> {
  const isHeard = ({ user_id }: RoomMember) => user_id === SELF && state.mic.value

  return {
    notice: quietNotice(),
    route: { fullPath: '/room/teaching' },
    backgroundRoom: ref(false),

    roomId: ref(ROOM),
    hasSeat: ref(true),
    isHost,
    inviting: state.inviting,
    openRoomChat: guarded(() => void (state.chatOpen.value = true)),

    launchable: ref({ state: 'ready', via: 'steam' }),
    launching: state.gameLaunching,
    startGame: guarded(() => void (state.gameLaunching.value = true)),

    connected: ref(true),
    phaseLabel: ref('房间网络已建立'),
    state: ref({ phase: 'online', virtualIp: '10.77.0.2', peers: [], diagnostics: [] }),
    rungLabel: () => '',
    networkLatencyFirst: ref(false),
    networkTransportProto: ref('quic'),
    networkCustomArgs: ref(''),
    transportProtoOptions: [{ value: 'quic', label: '自动' }],
    transportProtoLabel: () => '自动',

    roster,
    roomSocial: reactive({ busy: false, isHost, toggleMember: refused, togglePolicy: refused }),
    memberLatency: () => null,
    memberGrade: () => null,
    memberNodeGrade: () => null,
    memberMeasuring: () => true,
    canTestMember: () => false,
    memberSignalLabel: ({ user_id }: RoomMember) => `${demoName(user_id)}的网络`,
    memberSpeaking: ({ user_id }: RoomMember) => voice.isSpeaking(user_id),
    memberVoice: (member: RoomMember) => (isHeard(member) ? 'on' : 'muted'),
    memberVoiceLabel: (member: RoomMember) => (isHeard(member) ? '已开麦' : '已闭麦'),
  }
}
