/** All requests of this page to the platform's API go through this folder, which also keeps their credentials. */
export { apiClient, typedRequest } from './api-client'
export { apiBase, apiRequest, apiUpload, onHarvest, type RequestOptions } from './api-request'
export {
  getClientOnlineId,
  getToken,
  giveUpOnlineSession,
  onlineSessionSince,
  onTokenChange,
  sessionLostMessage,
  setClientOnlineId,
  setOverlayBackends,
  setToken,
  signOutLocally,
} from './credentials'
export { sendDiagnosticEvent } from './diagnostics'
export { accountSwitched, ConnectionError, NoAnswerError } from './epoch'
export { inTime } from './in-time'
export { cloneJson } from './machine'
export {
  loadSavedAccounts,
  removeSavedAccount,
  saveAccount,
  savedAccounts,
  updateSavedAccount,
} from './saved-accounts'
export { parseServerJson } from './server-json'
export {
  openVerification,
  settleVerification,
  verificationBootstrapNeeded,
  verificationOpen,
} from './verification-prompt'
