import type { Push } from '@vostrala/ws-protocol'
import { readonly, ref, shallowRef, watch } from 'vue'
import { onAccountReset } from '../../core/data'
import { useTransientNotice } from '../../ui'

interface EventReminderNotice {
  eventID: number
  slug: string
  title: string
  startsAt: string
  kind: string
}
const reminder = ref<EventReminderNotice | null>(null)
/** The longest time for one timer. Timers stop while the machine sleeps, so a long one would end too late. */
const RECHECK_MS = 5000
let expiry: ReturnType<typeof setTimeout> | undefined

/** The match about to begin for which the user is registered, or null. */
export const eventReminder = readonly(reminder)

export function showEventReminder(push: Push<'push.event.reminder'>): void {
  reminder.value = {
    eventID: Number(push.event_id ?? 0),
    slug: String(push.slug ?? ''),
    title: String(push.title ?? '你报名的比赛'),
    startsAt: String(push.starts_at ?? ''),
    kind: String(push.kind ?? 'hour'),
  }
  expireReminder()
}

/** Removes the reminder when the match begins, because it would be misleading after that. */
function expireReminder(): void {
  clearTimeout(expiry)
  const left = Date.parse(reminder.value?.startsAt ?? '') - Date.now()
  if (left <= 0) dismissEventReminder()
  else if (left) expiry = setTimeout(expireReminder, Math.min(left, RECHECK_MS))
}

export function dismissEventReminder(): void {
  clearTimeout(expiry)
  reminder.value = null
}
// The next user isn't registered for this match, and must not see the reminder.
onAccountReset(dismissEventReminder)

interface MedalAward {
  id: number
  code: string
  name: string
  description: string
  icon_url: string
  color: string
  rarity: string
  game: string
}
const rarities = ['common', 'rare', 'epic', 'legendary']

export function parseMedalAwards({ medals }: Push<'push.medal.awarded'>): MedalAward[] {
  if (!Array.isArray(medals)) return []
  const text = (value: unknown) => (typeof value === 'string' ? value : '')
  return medals
    .filter((medal) => text(medal?.name))
    .map((medal) => ({
      id: typeof medal.id === 'number' ? medal.id : 0,
      code: text(medal.code),
      name: medal.name,
      description: text(medal.description),
      icon_url: text(medal.icon_url),
      color: text(medal.color),
      rarity: rarities.includes(medal.rarity) ? medal.rarity : 'common',
      game: text(medal.game),
    }))
}

const awards = shallowRef<readonly MedalAward[]>([])

/** The titles on which the current notice congratulates the user. */
export const titleAwards = readonly(awards)
export const titleAwardNotice = useTransientNotice()

export function queueTitleAwards(medals: readonly MedalAward[]): void {
  const fresh = medals.filter(({ id }) => id <= 0 || !awards.value.some((award) => award.id === id))
  if (fresh.length === 0) return
  awards.value = [...awards.value, ...fresh]
  const [first, ...more] = awards.value
  const others = more.length > 0 ? `等 ${awards.value.length} 个` : ''
  titleAwardNotice.show(`恭喜获得头衔「${first!.name}」${others}`, { tone: 'info', duration: 6000 })
}

watch(
  titleAwardNotice.current,
  (notice) => {
    if (!notice) awards.value = []
  },
  { flush: 'sync' },
)
onAccountReset(titleAwardNotice.dismiss)
