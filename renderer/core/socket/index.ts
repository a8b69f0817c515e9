/** The page's one connection to the realtime service. */
export {
  closeSocket,
  connectSocket,
  onSocketMessage,
  socketReady,
  socketRequest,
  socketSend,
  socketState,
  socketSubs,
} from './connection'
export { SocketError } from './pending-requests'
