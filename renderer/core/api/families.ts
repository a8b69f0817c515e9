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
import { registerPeopleLookup } from '../directories'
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

/**
 * A checkout can't be closed while it cancels an order or waits for the account, so neither may last longer than this.
 * New orders and redemptions have the usual time, or nobody could buy or redeem on a slow server.
 */
export const CHECKOUT_LIMIT_MS = 10_000
export const checkoutApi = createPlayerApi((call) => typedRequest({ limitMs: CHECKOUT_LIMIT_MS, ...call }))

/** Changes the second factor from the settings. If the server asks for verification, the verification dialog opens. */
export const securityApi = createVerificationApi(typedRequest)

/** Only for the verification dialog: a refusal must not open the dialog again, which would then wait for itself. */
export const verificationApi = createVerificationApi((call) => typedRequest({ ...call, stepUp: false }))

// Stands here because code that imports only one endpoint file never runs `index.ts`, and would show no names.
registerPeopleLookup((ids) => communityApi.listPeople({ ids: ids.join(',') }))
