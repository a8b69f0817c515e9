import { useAccount } from '../core/data'

/** The signed-in user's entry for the club, if there is one. */
export const myMembership = (clubId: number | null | undefined) =>
  useAccount().myClubs.find((entry) => entry.club_id === clubId)

export const BANNED_TEXT = '当前账号已被该俱乐部封禁'
