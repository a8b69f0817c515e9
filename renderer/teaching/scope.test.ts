import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { teachingScopeKey, useViewModel, type TeachingScope } from '.'

const live = { links: ['live'], iconOnlyNav: false, isActive: () => true, inner: 1 }

test('a view runs live, and inside a tour on the tour’s model without touching its own', () => {
  const app = createApp({})
  const createLive = vi.fn(() => live)
  const context = { props: { open: true } }
  const setUp = () => app.runWithContext(() => useViewModel('SideNav', createLive, context))
  expect(setUp().links).toEqual(['live'])

  const model = vi.fn(() => ({ links: ['demo'] }))
  app.provide(teachingScopeKey, { model } as unknown as TeachingScope)
  expect(setUp().links).toEqual(['demo'])
  expect(model).toHaveBeenCalledExactlyOnceWith('SideNav', context)
  expect(createLive).toHaveBeenCalledOnce()
})

test('the compiler holds models and views to the schema', () => {
  // @ts-expect-error -- the model lacks `isActive`
  useViewModel('SideNav', () => ({ links: [], iconOnlyNav: false }))
  // @ts-expect-error -- no tour could supply `inner`
  void useViewModel('SideNav', () => live).inner
})
