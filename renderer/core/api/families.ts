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
import { signInLimit } from '../session'

const signInRequest: typeof typedRequest = (call) => typedRequest({ ...signInLimit, ...call })

export const publicApi = createPublicApi(signInRequest)
export const loginApi = createLoginApi(signInRequest)
export const qrLoginApi = createQrLoginApi(signInRequest)
/** What the account's forms send. They stay locked for as long as that takes. */
export const accountApi = createAccountApi(signInRequest)
export const communityApi = createCommunityApi(typedRequest)
export const roomApi = createRoomApi(typedRequest)
export const conversationApi = createConversationApi(typedRequest)
export const playerApi = createPlayerApi(typedRequest)
export const contentApi = createContentApi(typedRequest)

/** A checkout can't be closed while it waits, so none of its waits may last longer than this. */
export const CHECKOUT_LIMIT_MS = 10_000
export const checkoutApi = createPlayerApi((call) => typedRequest({ limitMs: CHECKOUT_LIMIT_MS, ...call }))

/** The second factor as the settings change it: a refusal asks the user to verify first. */
export const securityApi = createVerificationApi(signInRequest)

/** For the verification dialog alone: a refusal that opened the dialog again would wait for itself. */
export const verificationApi = createVerificationApi((call) => signInRequest({ ...call, stepUp: false }))

// Here and not with the facade, which the page's frame does without although it shows people.
registerPeopleLookup((ids) => communityApi.listPeople({ ids: ids.join(',') }))
