import { expect } from 'vitest'
import { pass, useServedPage } from './served-page.fixture'

// For tests: changes whose answers get lost on the way, before a server that shows by another route what it has.

export function useLostAnswers() {
  const served = useServedPage([])
  const lost = () => new Response('', { status: 504 })
  return {
    served,
    lost,
    /**
     * Loses the answer to a change that hasn't happened, which must be told as a failure, then to one that has. Gives
     * what that one answered after all.
     */
    async lose(change: () => Promise<unknown>, route: string, look: string, before: object, after: object) {
      served.answers[look] = () => before
      served.answers[route] = lost
      const notDone = expect(change()).rejects.toMatchObject({ status: 504 })
      await pass(3000)
      await notDone

      served.answers[route] = () => {
        served.answers[look] = () => after
        return lost()
      }
      return change()
    },
  }
}
