export { createDeviceHash } from './device'
export { createOnlineIdentity, serveOnlineIdentity, type OnlineIdentity } from './online-session'
