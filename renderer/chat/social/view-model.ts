import type { Conversation } from '@vostrala/api/records/chat'
import { computed, inject, provide, proxyRefs, ref, watch, type InjectionKey, type Ref } from 'vue'
import { useViewModel, type TeachingContext } from '../../teaching'
import type { SocialEmit, SocialProps } from './model/layer'
import { useSocialModel } from './model/social-model'

type SocialViewModel = ReturnType<typeof provideSocialView>

const modelKey: InjectionKey<unknown> = Symbol('social view')
const logoKey: InjectionKey<ReturnType<typeof watchRoomLogo>> = Symbol('room logo')

/** The game's logo, which is shown in several places. If it fails to load in one, `giveUp` removes it from all. */
function watchRoomLogo(address: () => string) {
  const broken = ref(false)
  watch(address, () => (broken.value = false))
  return { logo: computed(() => (broken.value ? '' : address())), giveUp: () => void (broken.value = true) }
}

/** Takes the live model or the model of a tour, and provides it to all components of the view. */
export function provideSocialView(props: SocialProps, emit: SocialEmit, headerMinimum: Ref<number>) {
  const context = { props: props as Readonly<SocialProps>, emit: emit as TeachingContext['emit'] }
  // `reactive` would also unwrap the refs inside `notice`, but `NoticeToast` takes them as refs.
  const model = proxyRefs(
    useViewModel('SocialView', () => useSocialModel(props, emit, headerMinimum), context),
  )
  provide(modelKey, model)
  provide(
    logoKey,
    watchRoomLogo(() => model.roomGameLogo),
  )
  return model
}

export const useSocialView = () => inject(modelKey) as SocialViewModel
export const useRoomLogo = () => inject(logoKey)!

/** Returns the conversation's title. Without one, the active room's title: its conversation is still loading. */
export const titleOf = (model: SocialViewModel, conversation?: Conversation | null): string =>
  conversation
    ? model.conversationLabel(conversation)
    : model.activeRoomDetail?.title || model.activeRoom?.title || '房间'

export const isInRoom = (model: SocialViewModel, { kind, room_id }: Conversation): boolean =>
  kind === 'room' && room_id === model.activeRoom?.id

/** Whether the member of a service conversation is online. Null if this isn't known. */
export function memberStatus(model: SocialViewModel, conversation: Conversation) {
  const online = model.serviceMemberOnline(conversation)
  return typeof online === 'boolean' ? { text: online ? '在线' : '离线', online } : null
}

export const cappedCount = (count: number): string => (count > 99 ? '99+' : String(count))
