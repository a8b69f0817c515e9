/** The platform's HTTP API as tables of operations. Each function below takes an adapter that sends the calls. */
export { createCommunityApi } from './community'
export { createContentApi } from './content'
export { createConversationApi } from './conversations'
export { createPlayerApi } from './player-services'
export { createRoomApi } from './rooms'
export {
  createAccountApi,
  createLoginApi,
  createPublicApi,
  createQrLoginApi,
  createVerificationApi,
  type VerificationApi,
} from './sign-in'
