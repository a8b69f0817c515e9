import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, h, nextTick, ref, withDirectives } from 'vue'
import { findTeachingElements, isTeachingEvent, teachingScopeKey, vRoomTeaching } from '.'

const target = ref('mic-button')
const View = defineComponent(() => {
  const vTarget = vRoomTeaching()
  return () => withDirectives(h('button', '开麦'), [[vTarget, target.value]])
})

const show = (scope?: string) => {
  const wrapper = mount(View, {
    attachTo: document.body,
    global: scope ? { provide: { [teachingScopeKey as symbol]: { id: scope } } } : {},
  })
  // The test page has no layout. Without a box, the element would count as hidden.
  wrapper.element.getClientRects = () => [{}] as unknown as DOMRectList
  return wrapper
}

test('a tour finds the marked elements of its own screens, under their present names, until they go', async () => {
  const live = show()
  const inTour = show('room-teaching-1')
  const inOther = show('room-teaching-2')
  expect(findTeachingElements(['mic-button'], 'room-teaching-1')).toEqual([inTour.element])
  expect(findTeachingElements(['mic-button'])).toEqual([inTour.element, inOther.element])

  target.value = 'chat'
  await nextTick()
  expect(findTeachingElements(['mic-button'])).toEqual([])
  inTour.unmount()
  expect(findTeachingElements(['chat'])).toEqual([inOther.element])

  const seen: boolean[] = []
  window.addEventListener('click', (event) => seen.push(isTeachingEvent(event)))
  live.element.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  inOther.element.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  expect(seen).toEqual([false, true])
})
