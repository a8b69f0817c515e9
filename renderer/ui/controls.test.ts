import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, ref } from 'vue'
import { teachingScopeKey } from '../teaching'
import AppButton from './AppButton.vue'
import AppCheckbox from './AppCheckbox.vue'
import AppField from './AppField.vue'
import AppIcon from './AppIcon.vue'
import AppInput from './AppInput.vue'
import AppPlaceholder from './AppPlaceholder.vue'
import AppSelect from './AppSelect.vue'
import AppSwitch from './AppSwitch.vue'

test.each([
  ['AppSwitch', AppSwitch, 'change'],
  ['AppCheckbox', AppCheckbox, 'update:modelValue'],
])('%s asks, and shows what its owner decides', async (_name, component, event) => {
  const box = mount(component as typeof AppSwitch, { props: { modelValue: false } })
  const input = box.get<HTMLInputElement>('input')
  input.element.checked = true
  await input.trigger('change')
  expect(box.emitted(event)).toEqual([[true]])
  expect(input.element.checked).toBe(false)
  await box.setProps({ modelValue: true })
  expect(input.element.checked).toBe(true)
})

test('a text field waits for the end of a composition and hands on trimmed text', async () => {
  const text = ref('')
  const Form = defineComponent({
    components: { AppField, AppInput },
    setup: () => ({ text }),
    template: `<AppField label="房间名" error="太短"><AppInput v-model.trim="text" /></AppField>`,
  })
  const form = mount(Form)
  const input = form.get('input')
  await input.trigger('compositionstart')
  input.element.value = 'ni hao'
  await input.trigger('input')
  expect(text.value).toBe('')
  await input.trigger('compositionend')
  await input.setValue(' 你好 ')
  expect(text.value).toBe('你好')

  expect(form.get('label').attributes('for')).toBe(input.attributes('id'))
  expect(form.get('.note').attributes('id')).toBe(input.attributes('aria-describedby'))
  expect(input.attributes('aria-invalid')).toBe('true')
})

test('a button submits only when asked to, and a link has no type', () => {
  expect(mount(AppButton).attributes('type')).toBe('button')
  expect(mount(AppButton, { props: { type: 'submit' } }).attributes('type')).toBe('submit')
  expect(mount(AppButton, { props: { tag: 'a' } }).attributes('type')).toBeUndefined()
})

test('a second try shows that it runs until the last one has ended', async () => {
  const ends: (() => void)[] = []
  const onRetry = () => new Promise<void>((resolve) => ends.push(resolve))
  const button = mount(AppPlaceholder, { props: { kind: 'failed', onRetry } }).get('button')
  const busy = () => button.attributes('aria-busy')
  await button.trigger('click')
  // A second try must be possible, because the first one may hang on a dead connection.
  await button.trigger('click')
  ends[0]!()
  await flushPromises()
  expect([ends.length, busy()]).toEqual([2, 'true'])
  ends[1]!()
  await flushPromises()
  expect(busy()).toBeUndefined()
})

test('an icon that came from outside and is unknown keeps its place', () => {
  const icon = mount(AppIcon, { props: { name: 'constructor' as never, size: 16 } })
  expect(icon.attributes()).toMatchObject({ width: '16', viewBox: '0 0 24 24', 'aria-hidden': 'true' })
  expect(icon.element.innerHTML).toBe('')
})

test("inside a tour a select's menu carries the tour's mark, which lifts it above the scenes", async () => {
  const select = mount(AppSelect, {
    props: { options: [{ value: 1, label: '一队' }] },
    global: { provide: { [teachingScopeKey as symbol]: { id: 'tour' } } },
    attachTo: document.body,
  })
  await select.get('button').trigger('click')
  await expect.poll(() => document.querySelector('.app-select-menu[data-room-teaching=tour]')).not.toBeNull()
  select.unmount()
})
