import { accountEpoch } from './account-epoch'

/**
 * Account resources that the page queries, grouped by the views that own them. A name with a slash, such as
 * `rooms/recent`, is refreshed and removed together with the name before the slash.
 */
export type ResourceName =
  // account and profile
  | 'identities'
  | 'mfa'
  | 'steam-library'
  | 'club-applications'
  | 'growth'
  | 'medals'
  | 'exp-ledger'
  | 'leaderboard'
  | 'player-card'
  | 'player-card/ratings'
  // rooms
  | 'rooms'
  | 'rooms/recent'
  | 'room-stats'
  | 'room-detail'
  | 'room-events'
  | 'cloud-hosts'
  | 'cloud-game-status'
  | 'game-tags'
  | 'invite-room'
  | 'invite-room-code'
  // social
  | 'friends'
  | 'friend-requests'
  | 'blocks'
  | 'social-preferences'
  // clubs, events, commerce
  | 'clubs'
  | 'club-detail'
  | 'club-rooms'
  | 'club-pricing'
  | 'club-gatherings'
  | 'club-checkin'
  | 'club-checkin/reward'
  | 'club-campaigns'
  | 'club-campaigns/all'
  | 'events'
  | 'events/featured'
  | 'event-detail'
  | 'event-bracket'
  | 'event-teams'
  | 'my-registrations'
  | 'ticket-status'
  | 'ticket-ledger'
  | 'ticket-batches'
  | 'referral-status'
  | 'referral-records'
  | 'referral-code'
  // notices
  | 'announcements'
  | 'login-membership-rewards'
  // help centre
  | 'help-search'
  | 'help-detail'
  | 'support-categories'
  | 'support-ticket'
  | 'support-ticket-list'

/** Names that are only invalidated or announced: no query of that name exists in this client. */
type AnnouncedName =
  | 'account'
  | 'pricing'
  | 'room-games'
  | 'gift-codes'
  | 'redeem-records'
  | 'pending-ratings'
  | 'join-code-room'
  | 'club-service'
  | 'support-tickets'
  | 'features'

export type ChangeDomain = ResourceName | AnnouncedName

/** Only primitive values, because the retry plugin joins them into one string. */
export type ResourceParam = string | number | boolean | null

export type AccountKey = ['account', number, string, ...ResourceParam[]]

const pathOf = (name: ResourceName) => name.split('/') as [string]

/** Returns the cache key of an account resource. The key is only valid for the current account. */
export function accountKey(name: ResourceName, params: readonly ResourceParam[] = []): AccountKey {
  return ['account', accountEpoch.value, ...pathOf(name), ...params]
}

export const paramsOf = (name: ResourceName, key: readonly unknown[]): readonly ResourceParam[] =>
  key.slice(2 + pathOf(name).length) as ResourceParam[]
