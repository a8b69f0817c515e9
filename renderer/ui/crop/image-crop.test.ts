import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent } from 'vue'
import { useImageCrop } from './image-crop'

test('one editor at a time: a refused file leaves it, the next crop and the end of its owner cancel it', async () => {
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:picture')
  const released = vi.spyOn(URL, 'revokeObjectURL').mockReturnValue()
  const owner = mount(defineComponent({ setup: useImageCrop, render: () => null }))
  const crop = (type: string) => owner.vm.crop(new File(['?'], 'a', { type }), { purpose: 'user-avatar' })
  const state = () => [document.querySelectorAll('dialog').length, owner.vm.cropping]

  const first = crop('image/png')
  expect(() => crop('text/plain')).toThrow('请选择支持的图片格式')
  expect(state()).toEqual([1, true])

  const second = crop('image/png')
  expect(await first).toBeNull()
  expect(state()).toEqual([1, true])

  owner.unmount()
  expect(await second).toBeNull()
  expect(await crop('image/png')).toBeNull()
  expect(state()).toEqual([0, false])
  expect(released).toHaveBeenCalledTimes(2)
})
