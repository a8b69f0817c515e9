import { reactive, type MaybeRefOrGetter } from 'vue'
import { useResource } from '../core/resources'

/** Every club at which a membership could be taken. */
export const useClubCatalog = (enabled: MaybeRefOrGetter<boolean> = true) =>
  reactive(useResource('clubs', [], { enabled }))
