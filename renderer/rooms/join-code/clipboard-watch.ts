import { shallowRef } from 'vue'
import type { Router } from 'vue-router'
import type { JoinCode } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { isPageCovered } from '../../navigation'
import { noteReturns, userIsBack } from '../../ui'

type JoinCodePrompt = JoinCode & { resolve: (join: boolean) => void }

/** The open question whether to follow a copied code: a room's is asked here, a gathering's by the clubs. */
export const joinCodePrompt = shallowRef<JoinCodePrompt | null>(null)

export function resolveJoinCodePrompt(join: boolean): void {
  const prompt = joinCodePrompt.value
  joinCodePrompt.value = null
  prompt?.resolve(join)
}

/** Asks about a join code that was copied elsewhere, now and at each focus of the window; returns what ends that. */
export function watchClipboardJoinCode(router: Router): () => void {
  const end = new AbortController()
  let checking = false
  noteReturns(end.signal)

  async function offer(delay: number) {
    do {
      // The press that brought the window back has its effect first, which may be a dialog.
      await new Promise((resolve) => setTimeout(resolve, delay))
      // Taking a code empties the clipboard, and whoever is writing may want to paste it.
      await userIsBack(end.signal)
      delay = 500
      // Behind the chat nobody would see the question.
    } while (isPageCovered() && !end.signal.aborted)
    if (end.signal.aborted) return
    const code = await bridge().app.takeJoinCode()
    if (!code || end.signal.aborted) return
    const join = await new Promise<boolean>((resolve) => (joinCodePrompt.value = { ...code, resolve }))
    if (!join || end.signal.aborted || code.kind !== 'room') return
    const query = code.password ? { pwd: code.password } : {}
    await router.push({ name: 'join', params: { code: code.roomCode }, query })
  }

  async function check(focus?: Event) {
    if (checking) return
    checking = true
    // The user asked for nothing, so there is nothing to tell them of a failure.
    await offer(focus ? 500 : 0).catch(() => {})
    checking = false
  }

  window.addEventListener('focus', check)
  void check()
  return () => {
    end.abort()
    window.removeEventListener('focus', check)
    resolveJoinCodePrompt(false)
  }
}
