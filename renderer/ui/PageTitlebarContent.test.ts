import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { teachingScopeKey } from '../teaching/scope'
import PageTitlebarContent from './PageTitlebarContent.vue'

const narrow = ref(false)
vi.mock('./layout', () => ({ useMainLayout: () => ({ matches: () => narrow }) }))

const tour = (overview: boolean) => ({ id: 'demo', presentation: { overview: ref(overview) } })

test.each([
  ['a live page', null, 'page-titlebar-content'],
  ['the tour through the client', tour(true), 'teaching-titlebar-demo'],
  ['the tour through a room', tour(false), 'page'],
])('the controls of %s move when the window gets narrow', async (_case, scope, expected) => {
  document.body.innerHTML =
    '<p id="page-titlebar-content"></p><p id="teaching-titlebar-demo"></p><p id="page"></p>'
  const place = () => document.querySelector('button')!.closest('p')!.id
  narrow.value = false
  const content = mount(PageTitlebarContent, {
    attachTo: '#page',
    slots: { default: '<button />' },
    global: { provide: { [teachingScopeKey]: scope } },
  })
  await flushPromises()
  expect(place()).toBe('page')
  narrow.value = true
  await flushPromises()
  expect(place()).toBe(expected)
  content.unmount()
})
