import {
  createAccountApi,
  createCommunityApi,
  createContentApi,
  createConversationApi,
  createLoginApi,
  createPlayerApi,
  createPublicApi,
  createQrLoginApi,
  createRoomApi,
  createVerificationApi,
} from '@vostrala/api'
import { typedRequest } from '../request'

export const publicApi = createPublicApi(typedRequest)
export const loginApi = createLoginApi(typedRequest)
export const qrLoginApi = createQrLoginApi(typedRequest)
export const accountApi = createAccountApi(typedRequest)
export const communityApi = createCommunityApi(typedRequest)
export const roomApi = createRoomApi(typedRequest)
export const conversationApi = createConversationApi(typedRequest)
export const playerApi = createPlayerApi(typedRequest)
export const contentApi = createContentApi(typedRequest)

/** The second factor as the settings change it: a refusal asks the user to verify first. */
export const securityApi = createVerificationApi(typedRequest)

/** For the verification dialog alone: a refusal that opened the dialog again would wait for itself. */
export const verificationApi = createVerificationApi((call) => typedRequest({ ...call, stepUp: false }))
