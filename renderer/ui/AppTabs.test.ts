import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import AppTabs from './AppTabs.vue'

const items = [
  { value: 1, label: '一', badge: 0 },
  { value: 2, label: '二', badge: 5 },
  { value: 3, label: '三', badge: '' },
]
const open = (modelValue: number | string) =>
  mount(AppTabs, { props: { items, modelValue } as never, attachTo: document.body })

test.each([
  [1, 'ArrowRight', 2],
  [3, 'ArrowRight', 1],
  [1, 'ArrowLeft', 3],
  [2, 'Home', 1],
  [1, 'End', 3],
  // The text '2' doesn't select the tab whose value is the number 2.
  ['2', 'ArrowRight', 1],
  ['2', 'ArrowLeft', 3],
])('from %o, %s asks for %i and takes the focus there', async (from, key, to) => {
  const tabs = open(from)
  await tabs.get('[role=tablist]').trigger('keydown', { key })
  expect(tabs.emitted('update:modelValue')).toEqual([[to]])
  expect(document.activeElement).toBe(tabs.findAll('[role=tab]')[to - 1]!.element)
})

test('only the selected tab is in the tab order, and empty badges are left out', () => {
  expect(
    open(2)
      .findAll('[tabindex="0"]')
      .map((tab) => tab.text()),
  ).toEqual(['二5'])
  expect(open(9).findAll('[tabindex="0"]')).toEqual([])
  expect(open(1).findAll('.badge')).toHaveLength(1)
})
