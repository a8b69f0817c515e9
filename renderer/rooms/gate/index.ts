/** The join gate: what stands between a user and a room, and the questions that it asks. */
export { useClubRoomAccess } from './club-room-access'
export { abandonRoomEntry, gatedRoomId, gateRoomEntry, roomGateError } from './entry'
export { confirmStaffJoin, rememberedRoomPassword, rememberRoomPassword } from './join'
export { membershipGateFromError, membershipPrecheck } from './membership-gate'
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
} from './prompts'
