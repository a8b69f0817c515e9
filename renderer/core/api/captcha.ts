import { createCaptcha } from '@vostrala/captcha'
import { publicApi } from './families'

/** For views that send a code, sign in or recover an account: `token` goes with the call. */
export const useCaptcha = createCaptcha(() => publicApi.captcha())
