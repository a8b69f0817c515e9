/** The join gate: what stands between a user and a room, and the questions that it asks. */
export { useClubRoomAccess } from './club-room-access'
export { abandonRoomEntry, gatedRoomId, gateRoomEntry, roomGateError } from './entry'
export { confirmStaffJoin, joinRoomWithPassword, rememberedRoomPassword, rememberRoomPassword } from './join'
export { membershipGateFromError, membershipPrecheck, type MembershipGate } from './membership-gate'
export {
  backToPasswordPrompt,
  membershipPrompt,
  openMembershipPrompt,
  openPasswordPrompt,
  openStaffConfirmPrompt,
  passwordPrompt,
  resolveMembershipPrompt,
  resolvePasswordPrompt,
  resolveStaffConfirmPrompt,
  staffConfirmPrompt,
  type GateRoom,
} from './prompts'
