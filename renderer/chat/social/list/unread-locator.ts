import { computed, nextTick, shallowRef, watch, type Ref } from 'vue'
import { useSocialView } from '../view-model'

type Direction = 'up' | 'down'

/** In px. A row counts as visible if no more than this is cut off. */
const TOLERANCE = 6

/** Counts the unread rows that are scrolled out of view, and scrolls to them. */
export function useUnreadLocator(viewport: Readonly<Ref<HTMLElement | null>>) {
  const model = useSocialView()
  const floatingUnread = shallowRef<{ dir: Direction; count: number } | null>(null)
  let cursor = 0

  const chatListShown = () => model.section === 'messages' && model.channel !== 'club_service'

  const unreadConversations = computed(() =>
    model.filteredConversations.filter((row) => (row.unread > 0 && !row.muted) || model.hasMention(row)),
  )

  /** Returns the unread rows in list order. While a row is moving, `offsetTop` is already its final place. */
  function unreadRows(list: HTMLElement) {
    return unreadConversations.value.flatMap(({ id }) => {
      const element = list.querySelector<HTMLElement>(`[data-conversation-id="${id}"]`)
      if (!element) return []
      const top = element.offsetTop - list.scrollTop
      const below = top + element.offsetHeight > list.clientHeight + TOLERANCE
      return { id, element, outside: below ? 'down' : top < -TOLERANCE ? 'up' : null }
    })
  }

  function updateFloatingUnread() {
    const list = viewport.value
    const wanted = chatListShown() && model.conversationFilter === 'all' && !model.stewardSearching
    const rows = wanted && list?.clientHeight ? unreadRows(list) : []
    const below = rows.filter(({ outside }) => outside === 'down').length
    const allAbove = rows.length > 0 && rows.every(({ outside }) => outside === 'up')
    if (below > 0) floatingUnread.value = { dir: 'down', count: below }
    else floatingUnread.value = allAbove ? { dir: 'up', count: rows.length } : null
  }

  /** Scrolls to an unread row in this direction. Without a direction, each call goes to the next unread row. */
  function locateUnread(dir?: Direction) {
    const list = viewport.value
    const rows = list ? unreadRows(list) : []
    if (!list || rows.length === 0) return
    const { id, element } = rows.find(({ outside }) => outside === dir) ?? rows[cursor++ % rows.length]!
    // `scrollIntoView` would also scroll the elements around the list.
    list.scrollTo({
      top: element.offsetTop - (list.clientHeight - element.offsetHeight) / 2,
      behavior: 'smooth',
    })
    model.triggerConversationFlash(id, 'locate')
    void nextTick(updateFloatingUnread)
  }

  async function jumpToNextUnread() {
    if (!chatListShown()) model.openChatList()
    model.setConversationFilter('all')
    await nextTick()
    locateUnread()
  }

  watch(
    () => [unreadConversations.value, model.conversationFilter, model.section, model.channel, model.expanded],
    updateFloatingUnread,
    { flush: 'post' },
  )
  // Counts again when a resized window or the voice bar may have moved unread rows out of view.
  watch(
    viewport,
    (list, _before, onCleanup) => {
      if (!list) return
      const observer = new ResizeObserver(updateFloatingUnread)
      observer.observe(list)
      onCleanup(() => observer.disconnect())
    },
    { flush: 'post' },
  )

  return { floatingUnread, updateFloatingUnread, locateUnread, jumpToNextUnread }
}
