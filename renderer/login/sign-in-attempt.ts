import { ApiError } from '@vostrala/api/error'
import type { LoginOutcome } from '@vostrala/api/records/session'
import { ref } from 'vue'
import { isNavigationFailure, NavigationFailureType, useRoute, useRouter } from 'vue-router'
import { sessionLostMessage } from '../core/request'
import { enterOnlineSession, useSession } from '../core/session'
import { failureText } from '../ui'

const HOME = '/events'

/** The steps of all sign-in methods: one attempt at a time, second factor, takeover, then the page to open. */
export function useSignInAttempt() {
  const route = useRoute()
  const router = useRouter()
  const busy = ref(false)
  const error = ref('')
  /** The id of the server's request for a second factor, or an empty text. */
  const challenge = ref('')
  /** Set while another client of the account is online. A takeover must send this value. */
  const takeover = ref('')
  /** Names this attempt to the server. A takeover must send the id for which the server reported the conflict. */
  let onlineId = ''

  /** Runs `work` and shows its failure. Returns whether it succeeded. */
  async function run(work: () => Promise<void>, otherwise = '登录失败，请重试'): Promise<boolean> {
    if (busy.value) return false
    busy.value = true
    error.value = ''
    const lostBefore = sessionLostMessage.value
    try {
      await work()
      return true
    } catch (failure) {
      // The page itself says why a user was signed out. `error` says it only if the takeover dialog covers the page.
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
    // If the gate of the room in `redirect` refuses the user, they would stay on the sign-in page without this line.
    if (isNavigationFailure(failure, NavigationFailureType.aborted)) await router.replace(HOME)
  }

  /** Continues after the server's answer to a login. */
  async function proceed({ mfaChallenge }: LoginOutcome) {
    if (mfaChallenge) challenge.value = mfaChallenge
    else await enter()
  }

  return { busy, error, challenge, takeover, run, begin, enter, proceed }
}
