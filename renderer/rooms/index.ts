/*
 * Exposes the rooms to the rest of the app: the prompts and functions directly, the views and most
 * components through dynamic imports. What is imported dynamically loads at its first use, while
 * the state of a prompt can already be set before its dialog has loaded.
 */
import { defineAsyncComponent } from 'vue'

export {
  abandonRoomEntry,
  backToPasswordPrompt,
  confirmStaffJoin,
  gateRoomEntry,
  membershipPrompt,
  passwordPrompt,
  roomGateError,
  staffConfirmPrompt,
  useClubRoomAccess,
} from './gate'
export { joinCodePrompt, resolveJoinCodePrompt, watchClipboardJoinCode } from './join-code'
export { onlineCountLabel } from './lobby/online-count'
export { roomsLayout } from './lobby/rooms-layout'
export { useRoomRealname } from './room-realname'
export { default as RoomRealnamePrompt } from './RoomRealnamePrompt.vue'

/**
 * Plain loader functions, as vue-router takes them for lazy routes: it calls them when a
 * navigation needs the view.
 */
export const JoinView = () => import('./join-code/JoinView.vue')
export const LobbyView = () => import('./lobby/LobbyView.vue')
export const RecentRoomsView = () => import('./lobby/recent/RecentRoomsView.vue')
export const RoomPage = () => import('./screen/RoomPage.vue')
/** The content of `RoomPage`, which also works without a route. Guided tours show their own room in it. */
export const RoomView = () => import('./screen/RoomView.vue')

/**
 * These are wrapped, so that a template can use them like ordinary components. No loading
 * component is given, so nothing shows in their place until the import is done.
 */
export const JoinCodeDialog = defineAsyncComponent(() => import('./join-code/JoinCodeDialog.vue'))
export const RoomJoinMembershipDialog = defineAsyncComponent(
  () => import('./gate/RoomJoinMembershipDialog.vue'),
)
export const RoomPasswordDialog = defineAsyncComponent(() => import('./gate/RoomPasswordDialog.vue'))
export const CreateRoomDialog = defineAsyncComponent(() => import('./create/CreateRoomDialog.vue'))
export const GameLogo = defineAsyncComponent(() => import('./lobby/GameLogo.vue'))
export const RoomLayoutSwitch = defineAsyncComponent(() => import('./lobby/RoomLayoutSwitch.vue'))
export const RoomList = defineAsyncComponent(() => import('./lobby/list/RoomList.vue'))
