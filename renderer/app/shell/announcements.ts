import type { Announcement } from '@vostrala/api/records/support'
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { listAnnouncements, readAnnouncement } from '../../core/api/growth'
import { onResourceChange } from '../../core/data'
import { useSession } from '../../core/session'
import { useWorkspace } from '../../core/workspace'

const isMaintenance = ({ kind }: Announcement) => kind === 'maintenance'
/** Stays until the server takes it back. */
const isUrgent = (item: Announcement) => isMaintenance(item) || item.level === 'critical'

/** The unread announcements for the signed-in user, the urgent ones first. */
export function useAnnouncements() {
  const { currentUser } = useSession()
  const workspace = useWorkspace()
  const items = shallowRef<Announcement[]>([])
  const userId = computed(() => currentUser.value?.id)
  const game = computed(() => (workspace.lobbyGame === 'all' ? '' : workspace.lobbyGame))
  let lastLoad = 0

  async function load() {
    const thisLoad = ++lastLoad
    const user = userId.value
    if (user === undefined) {
      items.value = []
      return
    }
    try {
      const reply = await listAnnouncements(game.value)
      if (thisLoad === lastLoad && user === userId.value) items.value = reply.items
    } catch {
      // What is known stays; the next minute asks again.
    }
  }

  watch([userId, game], load, { immediate: true })
  onResourceChange(['announcements'], load)
  onScopeDispose(() => (lastLoad += 1))

  const unread = computed(() => {
    const all = items.value.filter((item) => !item.is_read)
    return [...all.filter(isUrgent), ...all.filter((item) => !isUrgent(item))]
  })
  const current = computed(() => unread.value[0])

  function dismiss() {
    const read = current.value
    if (!read || isUrgent(read)) return
    items.value = items.value.map((item) => (item === read ? { ...item, is_read: true } : item))
    readAnnouncement(read.id).catch(() => {})
  }

  return {
    current,
    further: computed(() => unread.value.length - 1),
    maintenance: computed(() => current.value !== undefined && isMaintenance(current.value)),
    dismissable: computed(() => current.value !== undefined && !isUrgent(current.value)),
    dismiss,
  }
}
