import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { teachingScopeKey } from '../teaching'
import AppDialog from './AppDialog.vue'
import ConfirmDialog from './ConfirmDialog.vue'
import NoticeBanner from './NoticeBanner.vue'
import { dropStrayClicks } from './stray-presses'

const global = { stubs: { teleport: true } }

test.each([
  ['a plain dialog', {}, false, ['close', 'close']],
  ['one whose owner listens to dismiss', {}, true, ['dismiss', 'close']],
  ['a persistent one', { persistent: true }, true, ['close']],
  ['a busy one', { busy: true }, true, []],
])('Escape and the close button in %s', async (_case, props, listens, expected) => {
  const heard: string[] = []
  const hear = (name: string) => () => void heard.push(name)
  const dialog = mount(AppDialog, {
    props: { ...props, onClose: hear('close'), onDismiss: listens ? hear('dismiss') : undefined },
    attachTo: document.body,
    global,
  })
  document.body.onkeydown = hear('the page behind')
  await dialog.get('dialog').trigger('keydown', { key: 'Escape' })
  await dialog.get('[aria-label="关闭"]').trigger('click')
  expect(heard).toEqual(expected)
})

test('Escape that ends a composition leaves the dialog open', async () => {
  const dialog = mount(AppDialog, { global })
  await dialog.get('dialog').trigger('keydown', { key: 'Escape', isComposing: true })
  expect(dialog.emitted('close')).toBeUndefined()
})

test('the end of a double click and a held Enter press nothing that has come between', async () => {
  const onClose = vi.fn()
  const dialog = mount(AppDialog, { props: { onClose }, attachTo: document.body, global })
  const close = dialog.get('[aria-label="关闭"]')
  const option = dialog.get('dialog').element.appendChild(document.createElement('div'))
  const onPage = document.body.appendChild(document.createElement('button'))
  const stop = dropStrayClicks()
  /** Double-clicks while the element under the pointer changes from `first` to `second`. */
  function doubleClick(first: Element, second: Element) {
    for (const [type, element, detail] of [
      ['mousedown', first, 1],
      ['mousedown', second, 2],
      ['click', second, 2],
    ] as const)
      element.dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true }))
  }
  doubleClick(onPage, close.element)
  option.addEventListener('mousedown', () => option.remove())
  doubleClick(option, close.element)
  expect(onClose).not.toHaveBeenCalled()
  doubleClick(close.element, close.element)
  expect(onClose).toHaveBeenCalledOnce()

  const label = document.body.appendChild(document.createElement('label'))
  label.innerHTML = '<input type="checkbox"><span></span>'
  const [tick, words] = [...label.children] as [HTMLInputElement, HTMLElement]
  doubleClick(words, tick)
  expect(tick.checked).toBe(true)

  // Somebody clicks a disabled button until it is enabled. The browser counts these clicks, but raises no `mousedown`.
  const onPress = vi.fn()
  onPage.onclick = onPress
  const later = { value: performance.now() + 2000 }
  for (const type of ['mousedown', 'click']) {
    const event = new MouseEvent(type, { detail: 9, bubbles: true, cancelable: true })
    onPage.dispatchEvent(Object.defineProperty(event, 'timeStamp', later))
  }
  expect(onPress).toHaveBeenCalledOnce()
  stop()

  const held = new KeyboardEvent('keydown', { key: 'Enter', repeat: true, bubbles: true, cancelable: true })
  close.element.dispatchEvent(held)
  expect(held.defaultPrevented).toBe(true)
  onPage.remove()
  label.remove()
})

test('quick clicks close one notice each, except for the second click, and press nothing else', () => {
  const closed: number[] = []
  const banners = [1, 2, 3, 4].map((id) =>
    mount(NoticeBanner, {
      props: { notice: { id, text: '', tone: 'info' }, onClose: () => closed.push(id) },
      attachTo: document.body,
    }),
  )
  const onPress = vi.fn()
  const below = document.body.appendChild(document.createElement('button'))
  below.onclick = onPress
  const stop = dropStrayClicks()
  // The browser counts no further than 3 on Windows.
  for (const detail of [1, 2, 3, 3, 3]) {
    const button = banners[closed.length]?.get('.close').element ?? below
    for (const type of ['mousedown', 'click'])
      button.dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true }))
  }
  expect(closed).toEqual([1, 2, 3, 4])
  below.dispatchEvent(new MouseEvent('click', { detail: 3, bubbles: true, cancelable: true }))
  expect(onPress).not.toHaveBeenCalled()
  stop()
  for (const banner of banners) banner.unmount()
  below.remove()
})

test('a confirmation runs once at a time, says why it failed, and closes when it succeeds', async () => {
  const action = vi.fn().mockRejectedValueOnce('not an error').mockResolvedValue(undefined)
  const props = { title: '解散房间', confirmText: '解散', secondaryText: '没有动作', action }
  const dialog = mount(ConfirmDialog, { props, global })
  expect(dialog.findAll('footer button').map((button) => button.text())).toEqual(['取消', '解散'])
  const confirm = () => dialog.get<HTMLElement>('footer button:last-child').element.click()

  confirm()
  confirm()
  await flushPromises()
  expect(action).toHaveBeenCalledOnce()
  expect(dialog.get('[role=alert]').text()).toBe('操作失败，请重试')
  expect(dialog.emitted('close')).toBeUndefined()

  confirm()
  await flushPromises()
  expect(dialog.emitted('close')).toHaveLength(1)
})

test("inside a tour a dialog stays out of the browser's top layer", () => {
  const showModal = vi.spyOn(HTMLDialogElement.prototype, 'showModal').mockClear()
  const provide = { [teachingScopeKey as symbol]: { id: 'tour' } }
  const dialog = mount(AppDialog, { global: { ...global, provide } })
  expect(showModal).not.toHaveBeenCalled()
  expect(dialog.find('dialog.modeless[data-room-teaching=tour]').exists()).toBe(true)
})
