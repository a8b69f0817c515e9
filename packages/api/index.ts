/** The platform's HTTP API as tables of operations; whoever builds a family says how its calls are carried out. */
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
