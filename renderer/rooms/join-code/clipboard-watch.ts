import { shallowRef } from 'vue'
import type { Router } from 'vue-router'
import type { JoinCode } from '../../../bridge'
import { bridge } from '../../core/bridge'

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
  let stopped = false
  let checking = false

  async function offer() {
    const code = await bridge().app.takeJoinCode()
    if (!code || stopped) return
    const join = await new Promise<boolean>((resolve) => (joinCodePrompt.value = { ...code, resolve }))
    if (!join || stopped || code.kind !== 'room') return
    const query = code.password ? { pwd: code.password } : {}
    await router.push({ name: 'join', params: { code: code.roomCode }, query })
  }

  async function check() {
    if (checking) return
    checking = true
    // The user asked for nothing, so there is nothing to tell them of a failure.
    await offer().catch(() => {})
    checking = false
  }

  window.addEventListener('focus', check)
  void check()
  return () => {
    stopped = true
    window.removeEventListener('focus', check)
    resolveJoinCodePrompt(false)
  }
}
