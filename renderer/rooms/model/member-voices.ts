import type { RoomMember } from '@vostrala/api/records/rooms'
import { useVoice } from '../../voice'
import type { RoomPage } from './room-page'

/** Tells whose microphone is on and who is speaking. */
export function useMemberVoices(page: RoomPage) {
  const voice = useVoice()
  const inThisRoom = () => voice.roomId === page.roomId

  function memberVoice({ user_id, voice_muted }: RoomMember): 'on' | 'muted' | 'muted-away' | null {
    const isMe = user_id === page.session.value?.id
    const participant = voice.participants.find((one) => one.user_id === user_id)
    if (!inThisRoom() || (!isMe && !participant)) return voice_muted ? 'muted-away' : null
    const micOn = participant?.mic || (isMe && voice.micEnabled)
    return micOn && !voice_muted ? 'on' : 'muted'
  }

  function memberVoiceLabel(member: RoomMember): string {
    const heard = memberVoice(member)
    if (heard === 'on') return '已开麦'
    if (heard === 'muted-away') return '未在语音中，已被房主闭麦'
    return member.voice_muted ? '被房主闭麦' : '已闭麦'
  }

  const memberSpeaking = (member: RoomMember): boolean => inThisRoom() && voice.isSpeaking(member.user_id)

  return { voice, memberVoice, memberVoiceLabel, memberSpeaking }
}
