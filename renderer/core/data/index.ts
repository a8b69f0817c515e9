/** The page's data layer: server data by account, its refresh rules, and the feature flags. */
export { accountEpoch, accountSignal, accountState, onAccountReset } from './account-epoch'
export { isClubStaff, useAccount } from './account-store'
export { pickOption, readAccountPref, writeAccountPref } from './account-prefs'
export { installDataLayer, queryCache, resetAccountData } from './cache'
export { featureAllowsPath, featureFlags, startFeatureFlags } from './feature-flags'
export { useFeedback } from './feedback-store'
export { useLatest, type Latest } from './latest'
export { applyClubOnlineCounts } from './online-counts'
export { createReads } from './reads'
export { notifyResourceChange, onResourceChange } from './resource-changes'
export { accountKey, type ChangeDomain, type ResourceName } from './resource-names'
export {
  refetchResources,
  refreshClubRoomDetails,
  refreshInviteRooms,
  refreshLobbyRooms,
  refreshResources,
  refreshRoomDetail,
  type LobbyChange,
} from './refresh'
export { createResources, resource, type Resource } from './resources'
export { storeContainer } from './store-container'
export { sleepUntil } from './waits'
