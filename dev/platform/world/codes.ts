import { randomInt } from 'node:crypto'
import { refuse } from '../http/refusal'
import type { Clock } from './clock'
import { MINUTE } from './clock'
import type { DemoAccount } from './people'

/** The codes that a real platform would send by SMS or e-mail. Here they go to the log, where developers read them. */
export function createCodes(clock: Clock, accounts: DemoAccount[], log: (line: string) => void) {
  const sent = new Map<string, { code: string; until: number }>()
  return {
    /** Demo accounts always get the code that is printed with them. */
    send(target: string): string {
      const known = accounts.find((account) => account.name === target && account.code)
      const code = known?.code ?? String(randomInt(100_000, 1_000_000))
      sent.set(target, { code, until: clock.now() + 10 * MINUTE })
      log(`code for ${target}: ${code}`)
      return code
    },
    /** Refuses a wrong or expired code. Each code works only once. */
    redeem(target: string, code: string) {
      const expected = sent.get(target)
      if (!expected || expected.until < clock.now()) refuse(400, 'code_expired', '验证码已过期，请重新获取')
      if (expected.code !== code) refuse(400, 'code_invalid', '验证码不正确')
      sent.delete(target)
    },
    last: (target: string) => sent.get(target)?.code ?? null,
  }
}
