import type { Event, EventTeam, RegistrationDefaults } from '@vostrala/api/records/events'
import { computed, reactive, ref, shallowRef } from 'vue'
import { api } from '../../../core/api'
import { inTime } from '../../../core/request'
import { failureText } from '../../../ui'

/** The form's initial values: what the player entered when signing up for other events. */
const pickRegistrationDefaults = (defaults: RegistrationDefaults | undefined, game: string) => ({
  team_name: defaults?.team_name ?? '',
  game_nickname: defaults?.game_nicknames?.find((entry) => entry.game === game)?.game_nickname ?? '',
  contact_qq: defaults?.contact_qq ?? '',
  contact_phone: defaults?.contact_phone ?? '',
  note: '',
})

export function useRegistrationForm(event: Event, done: () => void) {
  const form = reactive(pickRegistrationDefaults(undefined, event.game))
  const teamId = ref('')
  const role = ref<'member' | 'substitute'>('member')
  const openTeams = shallowRef<{ value: string; label: string }[]>([])
  const sending = ref(false)
  const error = ref('')

  async function prefill() {
    const known = pickRegistrationDefaults(await api.getRegistrationDefaults(), event.game)
    for (const field of Object.keys(known) as (keyof typeof known)[]) form[field] ||= known[field]
  }
  // These values only save typing, so `submit` waits for them no longer than 5 s.
  const prefilled = inTime(prefill(), 5000).catch(() => {})

  async function loadTeams() {
    const { items, team_member_limit: limit } = await api.getEventTeams(event.id)
    const hasPlace = ({ is_locked, member_count }: EventTeam) =>
      !is_locked && (limit <= 0 || member_count < limit)
    openTeams.value = items.filter(hasPlace).map(({ id, name, member_count }) => ({
      value: String(id),
      label: `${name}（${member_count}${limit > 0 ? ` / ${limit}` : ''} 人）`,
    }))
  }
  if (event.self_service_teams) loadTeams().catch(() => {})

  async function submit() {
    if (sending.value) return
    sending.value = true
    error.value = ''
    try {
      await prefilled
      if (form.contact_phone && !/^1\d{10}$/.test(form.contact_phone)) {
        error.value = '联系电话需为 11 位手机号'
        return
      }
      const team = teamId.value
        ? { team_name: '', team_id: Number(teamId.value), team_role: role.value }
        : undefined
      await api.registerEvent({ id: event.id, ...form, ...team })
      done()
    } catch (failure) {
      error.value = failureText(failure, '报名失败')
    } finally {
      sending.value = false
    }
  }

  return {
    form,
    teamId,
    role,
    teamChoices: computed(() =>
      openTeams.value.length > 0 ? [{ value: '', label: '先不选，报名后再组队' }, ...openTeams.value] : [],
    ),
    sending,
    error,
    submit,
  }
}
