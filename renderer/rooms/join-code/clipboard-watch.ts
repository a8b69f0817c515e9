import { shallowRef } from 'vue'
import type { Router } from 'vue-router'
import type { JoinCode } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { isPageCovered } from '../../navigation'
import { noteReturns, userIsBack } from '../../ui'

type JoinCodePrompt = JoinCode & { resolve: (join: boolean) => void }

/** The open question whether to use a copied code. Room codes are handled here, codes of gatherings by the clubs. */
export const joinCodePrompt = shallowRef<JoinCodePrompt | null>(null)

export function resolveJoinCodePrompt(join: boolean): void {
  const prompt = joinCodePrompt.value
  joinCodePrompt.value = null
  prompt?.resolve(join)
}

/** Asks whether to use a copied join code, now and at each focus of the window. Returns a function that stops this. */
export function watchClipboardJoinCode(router: Router): () => void {
  const end = new AbortController()
  let checking = false
  noteReturns(end.signal)

  async function offer(delay: number) {
    do {
      // The click that activated the window may open a dialog. This pause lets the dialog appear first.
      await new Promise((resolve) => setTimeout(resolve, delay))
      // This waits for a user who is writing: `takeJoinCode` would empty the clipboard, which they may want to paste.
      await userIsBack(end.signal)
      delay = 500
      // If the chat covers the page, the user wouldn't see the question.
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
    // The user hasn't asked for this check, so its failure isn't shown.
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
