import type { Club } from '@vostrala/api/records/clubs'
import { reactive, type MaybeRefOrGetter } from 'vue'
import { api } from '../core/api'
import { useResource } from '../core/data'

/** Every club at which a membership could be taken. */
export const useClubCatalog = (enabled: MaybeRefOrGetter<boolean> = true) =>
  reactive(
    useResource<Club[]>(
      'clubs',
      [],
      () => api.listAllClubs(),
      () => [],
      enabled,
    ),
  )
