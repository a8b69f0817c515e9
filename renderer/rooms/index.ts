import { defineAsyncComponent } from 'vue'

export * from './later'
export { useRoomRealname } from './room-realname'
export { default as RoomRealnamePrompt } from './RoomRealnamePrompt.vue'

export const JoinView = () => import('./JoinView.vue')
export const LobbyView = () => import('./LobbyView.vue')
export const RecentRoomsView = () => import('./RecentRoomsView.vue')
export const RoomView = () => import('./RoomView.vue')

export const JoinCodeDialog = defineAsyncComponent(() => import('./JoinCodeDialog.vue'))
export const RoomJoinMembershipDialog = defineAsyncComponent(() => import('./RoomJoinMembershipDialog.vue'))
export const RoomPasswordDialog = defineAsyncComponent(() => import('./RoomPasswordDialog.vue'))
