import { nextTick, watch, type ShallowRef } from 'vue'
import { useRoute } from 'vue-router'
import { accountEpoch } from '../core/data'
import { useWorkspace } from '../core/workspace'

/** Remembers the scroll offset of each path, and restores it when the user comes back. */
export function keepRouteScroll(container: Readonly<ShallowRef<HTMLElement | null>>): void {
  const route = useRoute()
  const workspace = useWorkspace()
  let path = route.path
  let epoch = accountEpoch.value

  /** On the clubs page the content scrolls, not the page. */
  const pageIn = (element: HTMLElement | null) =>
    element?.querySelector('.club-content') ?? element?.querySelector('.page')

  function save(element: HTMLElement | null) {
    const page = pageIn(element)
    // After a change of account, the page may still be the previous user's. Its offset isn't kept for the new user.
    if (page && epoch === accountEpoch.value) workspace.scrollPositions[path] = page.scrollTop
  }

  async function restore() {
    await nextTick()
    const page = pageIn(container.value)
    if (page) page.scrollTop = workspace.scrollPositions[path] ?? 0
  }

  watch(
    () => route.path,
    (next) => {
      save(container.value)
      path = next
      epoch = accountEpoch.value
      void restore()
    },
  )

  watch(
    container,
    (element, _before, onCleanup) => {
      if (!element) return
      const observer = new MutationObserver(() => void restore())
      observer.observe(element, { childList: true })
      void restore()
      onCleanup(() => {
        save(element)
        observer.disconnect()
      })
    },
    { immediate: true, flush: 'post' },
  )
}
