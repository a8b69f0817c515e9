import type { SocialPreferences } from '@vostrala/api/records/social'
import { defineStore } from 'pinia'
import { accountKey, storeContainer, useResource } from '../data'
import { optimisticPatch } from './optimistic-patch'
import { getSocialPreferences, updateSocialPreferences } from './people'

const defaults = (): SocialPreferences => ({
  friend_request_policy: 'anyone',
  presence_visible: true,
  notifications_enabled: true,
  message_preview: true,
})

const useStore = defineStore('social-preferences', () => {
  const stored = useResource('social-preferences', [], getSocialPreferences, defaults, true, {
    // Notices obey this record all the time, not only while a screen shows it.
    gcTime: false,
  })
  const { mutateAsync, error } = optimisticPatch({
    key: () => accountKey('social-preferences'),
    send: updateSocialPreferences,
    fallback: defaults,
  })

  /** Settles once the server's record is here. */
  async function load(): Promise<void> {
    await stored.refresh(true)
  }
  async function save(changes: Partial<SocialPreferences>): Promise<SocialPreferences> {
    // An edit on top of the defaults would show them as the server's values.
    if (stored.isPending.value) await load()
    return mutateAsync(changes)
  }
  return { preferences: stored.data, load, save, error }
})

/** The `social-preferences` store: the signed-in user's record, with defaults until it is loaded. */
export const socialPreferencesQuery = () => useStore(storeContainer)
