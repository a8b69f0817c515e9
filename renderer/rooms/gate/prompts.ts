import type { RoomDetail } from '@vostrala/api/records/rooms'
import { computed, shallowRef, type ComputedRef, type Ref } from 'vue'
import { onAccountReset } from '../../core/data'
import type { MembershipGate } from './membership-gate'

/** The data of a room that the questions need. */
type GateRoom = Pick<RoomDetail, 'id' | 'title' | 'club_id' | 'club_name'> &
  Partial<Pick<RoomDetail, 'player_count' | 'max_players' | 'has_password'>>

/** The room in which the user now has a seat, or null if they gave up. */
export type GateAnswer = RoomDetail | null

interface Prompt {
  room: GateRoom
  /** Gives the caller the answer. If another question replaces this one, the caller waits for that answer instead. */
  resolve: (answer: GateAnswer) => void
}

interface PasswordPrompt extends Prompt {
  password: string
  error: string
  /** A text above the question. */
  notice?: string
}

export interface MembershipPrompt extends Prompt, MembershipGate {
  needsPassword: boolean
  password?: string
}

interface StaffConfirmPrompt extends Prompt {
  /** A text after the question. */
  message: string
  password?: string
  /** The question that opens again if the user declines. */
  previousPasswordPrompt?: PasswordPrompt
}

/** The open question to the user before they enter a room. At most one of these three is set. */
export const passwordPrompt = shallowRef<PasswordPrompt | null>(null)
export const membershipPrompt = shallowRef<MembershipPrompt | null>(null)
export const staffConfirmPrompt = shallowRef<StaffConfirmPrompt | null>(null)

const resolverOf = (slot: Ref<Prompt | null>) => (answer: GateAnswer) => {
  const prompt = slot.value
  slot.value = null
  prompt?.resolve(answer)
}
export const resolvePasswordPrompt = resolverOf(passwordPrompt)
export const resolveMembershipPrompt = resolverOf(membershipPrompt)
export const resolveStaffConfirmPrompt = resolverOf(staffConfirmPrompt)

function resolveAll() {
  resolvePasswordPrompt(null)
  resolveMembershipPrompt(null)
  resolveStaffConfirmPrompt(null)
}
onAccountReset(resolveAll)

/** Called when the user chooses a room. A question about another room would stay open over its page. */
export function dropOtherRoomsPrompt(roomId: number): void {
  const open = passwordPrompt.value ?? membershipPrompt.value ?? staffConfirmPrompt.value
  if (open && open.room.id !== roomId) resolveAll()
}

function ask(open: (resolve: Prompt['resolve']) => void): Promise<GateAnswer> {
  resolveAll()
  return new Promise(open)
}

export const openPasswordPrompt = (room: GateRoom, password = '', error = '', notice?: string) =>
  ask((resolve) => (passwordPrompt.value = { room, password, error, notice, resolve }))

export const openMembershipPrompt = (
  room: GateRoom,
  gate: MembershipGate,
  { needsPassword = !!room.has_password, password }: { needsPassword?: boolean; password?: string } = {},
) =>
  ask((resolve) => {
    membershipPrompt.value = { room, ...gate, needsPassword, password: password || undefined, resolve }
  })

export const openStaffConfirmPrompt = (room: GateRoom, message: string, password?: string) =>
  ask((resolve) => (staffConfirmPrompt.value = { room, message, password: password || undefined, resolve }))

/** Closes the prompt, but its caller keeps waiting for the next prompt. Returns false if the prompt isn't open. */
function takeOver(slot: Ref<Prompt | null>, prompt: Prompt): boolean {
  if (slot.value !== prompt) return false
  slot.value = null
  return true
}

const isFull = ({ player_count: count, max_players: most }: GateRoom) =>
  count != null && most != null && count >= most

/**
 * Replaces the password question with the staff confirmation. `message` is the server's reply to the password `typed`,
 * which is sent again with the confirmation. Without `message`, no password is sent.
 */
export function passwordToStaffConfirm(prompt: PasswordPrompt, typed: string, message?: string): void {
  if (!takeOver(passwordPrompt, prompt)) return
  const { room, resolve } = prompt
  staffConfirmPrompt.value = {
    room,
    message: message || `${isFull(room) ? '房间已满，' : ''}将使用俱乐部管理权限跳过密码并加入。`,
    password: message ? typed : undefined,
    previousPasswordPrompt: { ...prompt, password: typed, error: '' },
    resolve,
  }
}

export function passwordToMembershipPrompt(
  prompt: PasswordPrompt,
  typed: string,
  gate: MembershipGate,
): void {
  if (!takeOver(passwordPrompt, prompt)) return
  const { room, resolve } = prompt
  membershipPrompt.value = { room, ...gate, needsPassword: true, password: typed || undefined, resolve }
}

export function membershipToPasswordPrompt(
  prompt: MembershipPrompt,
  error = '',
  notice = '会员已生效，请输入密码完成上车。',
): void {
  if (!takeOver(membershipPrompt, prompt)) return
  const { room, password = '', resolve } = prompt
  passwordPrompt.value = { room, password, error, notice, resolve }
}

export function membershipToStaffConfirm(prompt: MembershipPrompt, message: string): void {
  if (!takeOver(membershipPrompt, prompt)) return
  const { room, password, resolve } = prompt
  staffConfirmPrompt.value = { room, message, password, resolve }
}

/** Declines the staff confirmation. Returns to the password question from which it came, if there was one. */
export function backToPasswordPrompt(): void {
  const previous = staffConfirmPrompt.value?.previousPasswordPrompt
  if (!previous) return resolveStaffConfirmPrompt(null)
  staffConfirmPrompt.value = null
  passwordPrompt.value = previous
}

/**
 * Returns the prompt that a dialog answers. If the user clicks the same room again, the dialog stays but gets a new
 * prompt, which it must answer. After the prompt has closed, the dialog keeps the last one until it disappears.
 */
export function followPrompt<P extends Prompt>(slot: Ref<P | null>): ComputedRef<P> {
  const first = slot.value!
  return computed((last) => (slot.value?.room.id === first.room.id ? slot.value : (last ?? first)))
}
