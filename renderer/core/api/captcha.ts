import { createCaptcha } from '@vostrala/captcha'
import { publicApi } from './families'

/** For views that send a code, sign in or recover an account. They pass the `token` with their request. */
export const useCaptcha = createCaptcha(() => publicApi.captcha())
