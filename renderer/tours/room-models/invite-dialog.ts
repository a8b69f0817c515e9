import { computed, ref, shallowRef } from 'vue'
import type { TeachingContext } from '../../teaching'
import { ORANGE, WOOD } from '../demo/people'
import type { DemoMembers, TourWorld } from '../scope/world'

export function inviteDialog({ guarded }: TourWorld, { emit }: TeachingContext): DemoMembers<'InviteDialog'> {
  const pickedUsers = shallowRef(new Set<number>())
  const total = computed(() => pickedUsers.value.size)
  const copied = ref(false)
  const outcome = shallowRef<{ sent: number; failed: [] } | null>(null)

  return {
    close: guarded(() => emit?.('close')),

    friends: ref([{ user_id: ORANGE }, { user_id: WOOD }]),
    presenceText: () => '在线',
    pickedUsers,
    pickedClubs: shallowRef(new Set<number>()),
    total,
    toggleUser: guarded((userId: number) => {
      const next = new Set(pickedUsers.value)
      if (!next.delete(userId)) next.add(userId)
      pickedUsers.value = next
    }),

    copied,
    copyInvite: guarded(() => void (copied.value = true)),
    outcome,
    send: guarded(() => void (outcome.value = { sent: total.value, failed: [] })),
  }
}
