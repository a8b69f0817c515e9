import { computed, shallowRef } from 'vue'
import { failureText, type NoticeSlot, useCopied } from '../../ui'

/** Copies a text, and remembers for a moment which one it was. */
export function useCopiedMark<Mark>(notice: NoticeSlot) {
  const { copied, copy: write } = useCopied()
  const last = shallowRef<Mark | null>(null)

  async function copy(text: string, as: Mark) {
    try {
      await write(text)
      last.value = as
    } catch (failure) {
      notice.show(failureText(failure, '复制失败，请重试'))
    }
  }

  return { mark: computed(() => (copied.value ? last.value : null)), copy }
}
