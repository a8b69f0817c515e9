/*
 * Runs one real-name verification per user, in a map that a new submission overwrites. The
 * `realname` setting decides the path. With a face check the record stays pending until the
 * returned `settle` is called from outside, otherwise the ID number is checked and settled within
 * the same request. Passing also sets `realname_verified` on the user, which prevents further
 * submissions.
 */
import type { RealnameVerification } from '@vostrala/api/records/account'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { MINUTE } from '../world/clock'

const WEIGHTS = [7, 9, 10, 5, 8, 4, 2, 1, 6, 3, 7, 9, 10, 5, 8, 4, 2]

/** Whether this is a valid resident ID number. Its last character is computed from the others. */
function isIdNumber(value: string): boolean {
  // Guarantees 17 digits for the sum below. A lowercase x at the end is refused.
  if (!/^\d{17}[\dX]$/.test(value)) return false
  // Seventeen ones, for example, give a sum of 100. 100 % 11 is 1, and position 1 of the string is
  // "0", so the last character must be "0".
  const sum = WEIGHTS.reduce((total, weight, index) => total + weight * Number(value[index]), 0)
  return '10X98765432'[sum % 11] === value[17]
}

/** Real-name checks. Name and number are checked at once. A face check is pending until `settle` is called. */
export function createRealname(world: World, api: Routes, localOrigin: () => string) {
  const verifications = new Map<number, RealnameVerification>()
  const version = () => (world.settings.realname === 'two-factor' ? 'two-factor-v1' : 'face-v1')

  // Expiry is worked out on reading. A pending record past its time is returned as an expired
  // copy, while the stored one stays pending. Users without a record get id 0 and a status taken
  // from their account.
  function current(userId: number): RealnameVerification {
    const known = verifications.get(userId)
    if (known)
      return known.status === 'pending' && (known.expires_at ?? '') <= world.clock.iso()
        ? { ...known, status: 'expired' }
        : known
    const verified = world.user(userId)?.realname_verified
    return { id: 0, status: verified ? 'passed' : 'none', consent_version: version(), verification_url: '' }
  }

  function settle(userId: number, passed: boolean, reason = '姓名与身份证号不一致') {
    const verification = verifications.get(userId)
    const user = world.user(userId)
    if (!verification || !user) throw new Error(`user ${userId} has no verification under way`)
    verification.status = passed ? 'passed' : 'failed'
    if (passed) user.realname_verified = true
    else verification.failure_reason = reason
  }

  api.signedIn('GET /me/realname', (_call, user) => current(user.id))

  api.signedIn('POST /me/realname', (call, user) => {
    if (user.realname_verified) refuse(400, 'realname_passed', '已完成实名认证')
    if (!call.flag('consent') || call.text('name').length < 2) {
      refuse(400, 'invalid_argument', '请填写真实姓名并同意信息处理说明')
    }
    const id = world.nextId()
    const face = world.settings.realname === 'face'
    const url = face ? `${localOrigin()}/face/${user.id}` : ''
    // The record must be stored before `settle` runs below, which throws if it finds none.
    verifications.set(user.id, {
      id,
      status: 'pending',
      consent_version: version(),
      verification_url: url,
      expires_at: world.clock.iso(30 * MINUTE),
    })
    if (face) world.log(`to play the face check, open ${url}`)
    else settle(user.id, isIdNumber(call.text('id_number')))
    return current(user.id)
  })

  api.signedIn('POST /me/realname/{id}/refresh', (_call, user) => current(user.id))

  api.signedIn('POST /me/realname/{id}/cancel', (_call, user) => {
    const verification = verifications.get(user.id)
    if (verification?.status === 'pending') verification.status = 'cancelled'
    return current(user.id)
  })

  return { settle }
}

export type Realname = ReturnType<typeof createRealname>
