import { expect, test } from 'vitest'
import { createApp, effectScope, getCurrentInstance, getCurrentScope, inject, onScopeDispose } from 'vue'
import { outsideComponent } from './outside-component'

test('the setup goes on in the component and in the scope where it was', () => {
  const seen: unknown[] = []
  const ended: string[] = []
  const app = createApp({
    setup() {
      const component = getCurrentInstance()
      const inner = effectScope()
      inner.run(() => {
        outsideComponent(() => {
          seen.push(getCurrentInstance(), inject('provided'))
          onScopeDispose(() => ended.push('inner'))
        })
        seen.push(getCurrentInstance() === component, getCurrentScope() === inner)
      })
      onScopeDispose(() => ended.push('component'))
      inner.stop()
      return () => null
    },
  })
  app.provide('provided', 'here').mount(document.createElement('div'))
  expect(seen).toEqual([null, 'here', true, true])
  expect(ended).toEqual(['inner'])
  expect(getCurrentScope()).toBeUndefined()
})
