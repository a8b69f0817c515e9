import { ApiError } from '@vostrala/api/error'
import type { LoginOutcome } from '@vostrala/api/records/session'
import { ref } from 'vue'
import { isNavigationFailure, NavigationFailureType, useRoute, useRouter } from 'vue-router'
import { sessionLostMessage } from '../core/request'
import { enterOnlineSession, useSession } from '../core/session'
import { failureText } from '../ui'

const HOME = '/events'

/** What every way in has in common: one at a time, over a second factor and a takeover, to the page behind. */
export function useSignInAttempt() {
  const route = useRoute()
  const router = useRouter()
  const busy = ref(false)
  const error = ref('')
  /** The server's question for a second factor. */
  const challenge = ref('')
  /** Set while another client of the account is online: what a takeover has to name. */
  const takeover = ref('')
  /** The server reported its conflict for this id, so a takeover has to come with the same one. */
  let onlineId = ''

  /** Whether the work got through; its failure is shown. */
  async function run(work: () => Promise<void>, otherwise = '登录失败，请重试'): Promise<boolean> {
    if (busy.value) return false
    busy.value = true
    error.value = ''
    const lostBefore = sessionLostMessage.value
    try {
      await work()
      return true
    } catch (failure) {
      // Signed out by this failure, the page shows it as `sessionLostMessage`; only the takeover dialog covers that.
      const told = sessionLostMessage.value && sessionLostMessage.value !== lostBefore && !takeover.value
      error.value = told ? '' : failureText(failure, otherwise)
      return false
    } finally {
      busy.value = false
    }
  }

  function begin() {
    onlineId = crypto.randomUUID()
  }

  async function enter(expected?: string) {
    try {
      await enterOnlineSession(onlineId, expected)
    } catch (failure) {
      const conflict = failure instanceof ApiError && failure.code === 'client_online_conflict'
      if (!conflict || !failure.fields?.expected) throw failure
      takeover.value = failure.fields.expected
      return
    }
    takeover.value = ''
    sessionLostMessage.value = ''
    const { redirect, account } = route.query
    const isTheirs = !account || Number(account) === useSession().currentUser.value?.id
    const failure = await router.replace(String((isTheirs && redirect) || HOME))
    // `redirect` was a room that refused the user, who would be left on the sign-in page although they are signed in.
    if (isNavigationFailure(failure, NavigationFailureType.aborted)) await router.replace(HOME)
  }

  /** Goes on from what the server said to a login. */
  async function proceed({ mfaChallenge }: LoginOutcome) {
    if (mfaChallenge) challenge.value = mfaChallenge
    else await enter()
  }

  return { busy, error, challenge, takeover, run, begin, enter, proceed }
}
