import type { ChatMessage, MessageKind } from '@vostrala/api/records/chat'
import { h, type FunctionalComponent } from 'vue'
import DiceMessage from '../cards/DiceMessage.vue'
import ImageMessage from '../cards/ImageMessage.vue'
import InviteMessage from '../cards/InviteMessage.vue'
import LuckyBagBroadcast from '../cards/LuckyBagBroadcast.vue'
import LuckyBagMessage from '../cards/LuckyBagMessage.vue'
import { payloadText } from '../cards/payload-text'
import CheckinContentReward from '../checkin/CheckinContentReward.vue'
import CheckinMessage from '../checkin/CheckinMessage.vue'
import CheckinResultMessage from '../checkin/CheckinResultMessage.vue'
import { usePanel } from './panel-context'

type Card = FunctionalComponent<{ message: ChatMessage }>

const picture: Card = ({ message }) => {
  const { model } = usePanel()
  return h(ImageMessage, {
    message,
    onView: (id) => model.imageViewer?.open(id),
    onThumbnail: model.updateImagePreview,
  })
}

const contentReward: Card = ({ message: { payload } }) => {
  const { props, isServed } = usePanel()
  return h(CheckinContentReward, {
    clubId: Number(payload.club_id),
    rewardId: Number(payload.reward_id),
    rewardName: payloadText(payload.reward_name),
    text: payloadText(payload.text),
    phase: payload.phase === 'issued' ? 'issued' : 'invitation',
    active: props.active,
    owner: isServed.value,
  })
}

/** The component that draws each kind of message, or null if the message is shown as text. */
export const messageCards: Record<MessageKind, Card | null> = {
  text: null,
  // `MessageContent` draws the sticker from the catalogue, or text if the catalogue lacks it.
  sticker: null,
  system: null,
  dice: ({ message }) => h(DiceMessage, { message }),
  invite: ({ message }) => h(InviteMessage, { message, active: usePanel().props.active }),
  image: picture,
  checkin_entry: ({ message }) => h(CheckinMessage, { message, active: usePanel().props.active }),
  checkin: null,
  checkin_result: ({ message }) => h(CheckinResultMessage, { message }),
  checkin_greeting: null,
  checkin_reward: contentReward,
  checkin_claim: null,
  lucky_bag: ({ message }) => h(LuckyBagMessage, { message, active: usePanel().props.active }),
  lucky_bag_broadcast: ({ message }) => h(LuckyBagBroadcast, { message }),
  lucky_bag_fulfillment: null,
}
