import { expect } from 'vitest'
import { pass, useServedPage } from './served-page.fixture'

// For tests: a server that loses its answers to changes, but shows its state by another route.

export function useLostAnswers() {
  const served = useServedPage([])
  const lost = () => new Response('', { status: 504 })
  return {
    served,
    lost,
    /**
     * Loses the answers to two calls of `change`. The first call has no effect and must be reported as a failure. The
     * second one has an effect, and its result is returned.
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
