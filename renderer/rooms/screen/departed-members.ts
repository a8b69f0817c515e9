import type { DepartedMember } from '@vostrala/api/records/rooms'
import { ref, shallowRef, watch } from 'vue'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import { useTeachingScope } from '../../teaching'
import type { RoomScreenModel } from './screen-model'

/** The members who have left the room. The list is requested again whenever somebody joins or leaves. */
export function useDepartedMembers({
  room,
  roster,
  hasSeat,
}: Pick<RoomScreenModel, 'room' | 'roster' | 'hasSeat'>) {
  const departed = shallowRef<DepartedMember[]>([])
  const departedOpen = ref(false)
  if (useTeachingScope()) return { departed, departedOpen }

  function show(members: DepartedMember[]) {
    departed.value = members
    if (members.length === 0) departedOpen.value = false
  }

  const questions = useLatest()
  watch(
    [() => room.value?.id ?? 0, hasSeat, () => roster.value.map(({ user_id }) => user_id).join()],
    async ([roomId, seated]) => {
      const question = questions.begin()
      if (!seated) show([])
      if (!seated || !roomId) return
      // After a failure, the previous list stays.
      const reply = await api.listDepartedMembers(roomId).catch(() => null)
      if (reply && !question.aborted) show(reply.members)
    },
    { immediate: true },
  )

  return { departed, departedOpen }
}
