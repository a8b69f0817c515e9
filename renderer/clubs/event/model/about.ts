import { ref, watch } from 'vue'
import { api } from '../../../core/api'
import type { PageActions } from './actions'
import type { EventRecord } from './event'
import type { Members } from './members'
import type { Teams } from './teams'

/** The team's description, which its captain can edit. */
export function useTeamAbout({ event }: EventRecord, { myTeam }: Teams, { run }: PageActions) {
  const editingAbout = ref(false)
  const aboutDraft = ref('')
  // After a change of the team, editing must start from the description of the new team.
  watch(
    () => myTeam.value?.id,
    () => (editingAbout.value = false),
  )

  function startEditAbout() {
    aboutDraft.value = myTeam.value?.about ?? ''
    editingAbout.value = true
  }

  async function saveAbout() {
    const about = aboutDraft.value.trim()
    const saved = await run(() => api.updateEventTeam({ id: event.value!.id, about }), '保存失败')
    if (saved) editingAbout.value = false
  }

  return { editingAbout, aboutDraft, startEditAbout, saveAbout } satisfies Members
}
