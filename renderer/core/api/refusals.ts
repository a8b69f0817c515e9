import { ApiError } from '@vostrala/api/error'

const hasCode = (error: unknown, ...codes: string[]): error is ApiError =>
  error instanceof ApiError && codes.includes(error.code)

/** Whether the user must first confirm that they enter this club's room as staff. */
export const isClubStaffConfirmationRequired = (error: unknown) =>
  hasCode(error, 'club_staff_confirmation_required')

export const isMembershipRequired = (error: unknown) =>
  hasCode(error, 'membership_required', 'club_membership_required', 'club_membership_expired')
