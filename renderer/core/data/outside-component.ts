import * as vue from 'vue'
import { getCurrentInstance, getCurrentScope, type ComponentInternalInstance, type EffectScope } from 'vue'

// Vue's compiled components use `scope` and `withAsyncContext` too. Only the published types lack them.
type Component = ComponentInternalInstance & { scope: EffectScope }
type Leave = (work: () => unknown) => [unknown, comeBack: () => void]

/**
 * Runs `setup` in the current scope, but without a current component. Needed for objects that outlive the component,
 * such as cache entries: their functions would otherwise keep the component and all that it has drawn in memory.
 */
export function outsideComponent<T>(setup: () => T): T {
  const component = getCurrentInstance() as Component | null
  const scope = getCurrentScope()
  if (!component || !scope) return setup()
  // `withAsyncContext` also switches off the component's own scope, which must be active for that: hence this `run`.
  return component.scope.run(() => {
    const [, comeBack] = (vue as unknown as { withAsyncContext: Leave }).withAsyncContext(() => null)
    try {
      return component.appContext.app.runWithContext(() => scope.run(setup))
    } finally {
      comeBack()
    }
  }) as T
}
