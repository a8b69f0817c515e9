import type { Announcement } from '@vostrala/api/records/support'
import { computed } from 'vue'
import { readAnnouncement } from '../../core/api/growth'
import { accountState } from '../../core/data'
import { useResource } from '../../core/resources'
import { useWorkspace } from '../../core/workspace'

const isMaintenance = ({ kind }: Announcement) => kind === 'maintenance'
/** Urgent announcements can't be dismissed. They stay until the server removes them. */
const isUrgent = (item: Announcement) => isMaintenance(item) || item.level === 'critical'

/** The ids of dismissed announcements. They stay hidden even if the server couldn't be told. */
const dismissed = accountState(() => new Set<number>())

/** The unread announcements for the signed-in user, the urgent ones first. */
export function useAnnouncements() {
  const workspace = useWorkspace()
  const listing = useResource('announcements', () => [workspace.lobbyGame], { quiet: true })

  const unread = computed(() => {
    const all = listing.data.value.filter((item) => !item.is_read && !dismissed.value.has(item.id))
    return [...all.filter(isUrgent), ...all.filter((item) => !isUrgent(item))]
  })
  const current = computed(() => unread.value[0])

  function dismiss() {
    const read = current.value
    if (!read || isUrgent(read)) return
    dismissed.value.add(read.id)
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
