import type { RoomDetail } from '@vostrala/api/records/rooms'
import { computed, shallowRef, type ComputedRef, type Ref } from 'vue'
import { onAccountReset } from '../../core/data'
import type { MembershipGate } from './membership-gate'

/** What the questions need to know of a room. */
type GateRoom = Pick<RoomDetail, 'id' | 'title' | 'club_id' | 'club_name'> &
  Partial<Pick<RoomDetail, 'player_count' | 'max_players' | 'has_password'>>

/** The room in which the user now holds a seat; null when they gave up. */
export type GateAnswer = RoomDetail | null

interface Prompt {
  room: GateRoom
  /** The one waiter. Hand-overs carry it from prompt to prompt. */
  resolve: (answer: GateAnswer) => void
}

interface PasswordPrompt extends Prompt {
  password: string
  error: string
  /** Shown above the question. */
  notice?: string
}

export interface MembershipPrompt extends Prompt, MembershipGate {
  needsPassword: boolean
  password?: string
}

interface StaffConfirmPrompt extends Prompt {
  /** Shown after the question. */
  message: string
  password?: string
  /** Where declining leads back to. */
  previousPasswordPrompt?: PasswordPrompt
}

/** What the user is asked before a room opens; at most one of them at a time. */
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

/** The user has turned to this room: a question about another would stay open over its page. */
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

/** Closes the prompt without answering it, if it is still the open one; its waiter goes on with the next. */
function takeOver(slot: Ref<Prompt | null>, prompt: Prompt): boolean {
  if (slot.value !== prompt) return false
  slot.value = null
  return true
}

const isFull = ({ player_count: count, max_players: most }: GateRoom) =>
  count != null && most != null && count >= most

/** With the server's message the typed password goes along; without one, staff skips it. */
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

/** Declines the staff confirmation: back to the password question that it came from, if any. */
export function backToPasswordPrompt(): void {
  const previous = staffConfirmPrompt.value?.previousPasswordPrompt
  if (!previous) return resolveStaffConfirmPrompt(null)
  staffConfirmPrompt.value = null
  passwordPrompt.value = previous
}

/**
 * The prompt that a dialog answers. A second link to the same room replaces the prompt but not its dialog, which must
 * then answer the new one; when the prompt closes, the dialog keeps the last until it is gone itself.
 */
export function followPrompt<P extends Prompt>(slot: Ref<P | null>): ComputedRef<P> {
  const first = slot.value!
  return computed((last) => (slot.value?.room.id === first.room.id ? slot.value : (last ?? first)))
}
