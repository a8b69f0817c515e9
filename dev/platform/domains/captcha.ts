import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import Cap from '@cap.js/server'
import { Reply, type Call } from '../http/call'
import { refuse } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'

/** Tests solve this in plain JavaScript, in well under a second. With the default settings they would need a minute. */
const CHALLENGE = { challengeCount: 12, challengeSize: 32, challengeDifficulty: 3 }

const solver = createRequire(import.meta.url).resolve('@cap.js/wasm/browser/cap_wasm_bg.wasm')

function createCap() {
  const events = ['beforeExit', 'SIGINT', 'SIGTERM', 'SIGQUIT'] as const
  const before = events.map((event) => new Set(process.listeners(event as 'SIGINT')))
  const cap = new Cap({ noFSState: true })
  // On a signal, these listeners of the library would end the process before the caller has shut down everything else.
  events.forEach((event, index) => {
    for (const listener of process.listeners(event as 'SIGINT')) {
      if (!before[index]?.has(listener)) process.removeListener(event, listener)
    }
  })
  return cap
}

export interface Captcha {
  /** Refuses a protected call without a fresh proof of work, while proofs are required. */
  demand(call: Call): Promise<void>
}

export function captchaRoutes(world: World, api: Routes, site: Routes): Captcha {
  const cap = createCap()

  api.open('GET /public/captcha', (call) => ({
    required: world.settings.captcha,
    provider: 'cap',
    endpoint: `${call.origin}/captcha/`,
  }))
  site.open('POST /captcha/challenge', () => cap.createChallenge(CHALLENGE))
  site.open(
    'GET /captcha/wasm',
    async () => new Reply(200, { 'Content-Type': 'application/wasm' }, await readFile(solver)),
  )
  site.open('POST /captcha/redeem', async ({ body }) => {
    const result = await cap.redeemChallenge({
      token: String(body.token ?? ''),
      solutions: Array.isArray(body.solutions) ? body.solutions : [],
    })
    // The library uses the machine's clock, but callers compare `expires` with the `Date` header of `world.clock`.
    return result.expires ? { ...result, expires: result.expires + world.clock.offset } : result
  })

  return {
    async demand(call) {
      if (!world.settings.captcha) return
      const { success } = await cap.validateToken(call.text('captcha_token'))
      if (!success) refuse(400, 'captcha_required', '请先完成人机校验')
    },
  }
}
