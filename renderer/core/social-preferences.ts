import type { SocialPreferences } from '@vostrala/api/records/social'
import { defineStore } from 'pinia'
import { computed } from 'vue'
import { api, optimisticPatch } from './api'
import { storeContainer } from './data'
import { changeResource, fetchResource, useResource } from './resources'

const useStore = defineStore('social-preferences', () => {
  const stored = useResource('social-preferences', [], {
    // Kept all the time, because notices need this record even if no screen shows it.
    gcTime: false,
    quiet: true,
  })
  const { mutateAsync, error } = optimisticPatch<SocialPreferences>({
    record: {
      get: () => stored.data.value,
      change: (fields) => changeResource('social-preferences', [], (record) => ({ ...record, ...fields })),
      reload: () => stored.refetch(),
    },
    send: api.updateSocialPreferences,
  })

  const loaded = computed(() => !stored.loading.value && !stored.errorText.value)

  /** Resolves when the server's record is loaded. A call after a failure comes from the user, so it asks anew. */
  async function load(): Promise<void> {
    await fetchResource('social-preferences', [], { force: stored.error.value !== null })
  }
  async function save(changes: Partial<SocialPreferences>): Promise<SocialPreferences> {
    // Without the server's record, an edit would make the defaults look like the server's values.
    if (!loaded.value) await load()
    return mutateAsync(changes)
  }
  return { preferences: stored.data, loaded, loadError: stored.error, load, save, error }
})

/** The `social-preferences` store: the signed-in user's record, with defaults until it is loaded. */
export const socialPreferencesQuery = () => useStore(storeContainer)
