import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { useFeedback } from '../../core/data'
import RefreshNotice from './RefreshNotice.vue'

test('a failed refresh is told until the user closes the notice', async () => {
  const notice = mount(RefreshNotice)
  useFeedback().refreshFailed({}, new Error('网络连接失败'), async () => {})
  await nextTick()
  expect(notice.get('[role=status]').text()).toContain('刷新失败，已保留上次内容：网络连接失败')
  await notice.get('[aria-label="关闭提示"]').trigger('click')
  expect(notice.find('[role=status]').exists()).toBe(false)
})
