import * as vue from 'vue'
import { getCurrentInstance, getCurrentScope, type ComponentInternalInstance, type EffectScope } from 'vue'

// Every compiled component may rely on both; Vue only leaves them out of its published types.
type Component = ComponentInternalInstance & { scope: EffectScope }
type Leave = (work: () => unknown) => [unknown, comeBack: () => void]

/**
 * Runs a part of a component's setup in the same scope, but as if no component were being set up. For what outlives
 * the component: the functions that it is given there would hold on to the component and to all that it has drawn.
 */
export function outsideComponent<T>(setup: () => T): T {
  const component = getCurrentInstance() as Component | null
  const scope = getCurrentScope()
  if (!component || !scope) return setup()
  // Vue leaves and enters a component together with its own scope, which need not be the one we were called in.
  return component.scope.run(() => {
    const [, comeBack] = (vue as unknown as { withAsyncContext: Leave }).withAsyncContext(() => null)
    try {
      return component.appContext.app.runWithContext(() => scope.run(setup))
    } finally {
      comeBack()
    }
  }) as T
}
