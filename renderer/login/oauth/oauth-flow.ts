import { ApiError } from '@vostrala/api/error'
import type { OAuthStart } from '@vostrala/api/records/account'
import type { LoginOutcome } from '@vostrala/api/records/session'
import { computed, onMounted, onScopeDispose, reactive, ref, shallowRef } from 'vue'
import { api } from '../../core/api'
import { bridge } from '../../core/bridge'
import { reasonText } from '../../core/reason-text'
import { failureText } from '../../ui'

const POLL_MS = 2000

export type OAuthFlow = ReturnType<typeof useOAuthFlow>

interface Options {
  provider: string
  isLogin: boolean
  /** An authorisation that the caller has already started. */
  started?: OAuthStart
  onDone: (outcome: LoginOutcome) => void
}

/** Runs one authorisation at a provider: opens it in the browser or shows a QR code, then waits until it has ended. */
export function useOAuthFlow({ provider, isLogin, started, onDone }: Options) {
  const phase = ref<'starting' | 'waiting' | 'done'>('starting')
  const error = ref('')
  const authorization = shallowRef<OAuthStart>()
  const browserOpened = ref(false)
  /** True when the user has copied the link or opened it again. */
  const handedOver = ref(false)
  /** True when the authorisation has succeeded or failed. Its link is then useless and is hidden. */
  const ended = ref(false)
  let gone = false
  let asking = false
  let timer: ReturnType<typeof setInterval> | undefined

  const link = computed(() => {
    const { auth_url: url = '', qr_url: picture } = authorization.value ?? {}
    return picture || ended.value ? '' : url
  })

  async function openBrowser() {
    try {
      await bridge().app.openExternal(link.value)
      browserOpened.value = true
    } catch {
      error.value = '没能打开浏览器，可以手动复制下面的链接'
    }
  }

  async function start() {
    try {
      const begin = isLogin ? api.startOAuthLogin : api.startOAuthBinding
      authorization.value = started ?? (await begin(provider))
    } catch (failure) {
      error.value = failureText(failure, '发起授权失败')
      return
    } finally {
      phase.value = 'waiting'
    }
    if (!authorization.value.qr_url && !gone) await openBrowser()
    if (!gone) timer = setInterval(tick, POLL_MS)
  }

  async function tick() {
    if (asking) return
    asking = true
    try {
      await ask(authorization.value!.ticket_id)
    } finally {
      asking = false
    }
  }

  function fail(text: string) {
    clearInterval(timer)
    ended.value = true
    error.value = text
  }

  async function ask(id: string) {
    let ticket
    try {
      ticket = await api.getOAuthTicket(id)
    } catch (failure) {
      const refused = failure instanceof ApiError && failure.status >= 400 && failure.status < 500
      if (refused && !gone) fail(failureText(failure, '授权失败'))
      return
    }
    if (gone || ticket.status === 'pending') return
    clearInterval(timer)
    if (ticket.status === 'expired') return fail(reasonText(ticket.message, '授权已超时，请重新发起'))
    if (ticket.status === 'failed') return fail(reasonText(ticket.message, '授权没有完成'))
    try {
      const outcome = isLogin ? await api.finishOAuthLogin(ticket) : { isNew: false }
      if (gone) return
      error.value = ''
      ended.value = true
      phase.value = 'done'
      onDone(outcome)
    } catch (failure) {
      fail(failureText(failure, '登录失败'))
    }
  }

  function reopen() {
    handedOver.value = true
    error.value = ''
    return openBrowser()
  }

  async function copy() {
    try {
      await bridge().app.copyText(link.value)
      handedOver.value = true
    } catch {
      // No error is shown, because the user can still open the browser again.
    }
  }

  onMounted(start)
  onScopeDispose(() => {
    gone = true
    clearInterval(timer)
  })
  return reactive({ phase, error, authorization, link, browserOpened, handedOver, reopen, copy })
}
