/** The join gate: checks whether the user may enter a room, and asks for what is missing, such as a password. */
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
