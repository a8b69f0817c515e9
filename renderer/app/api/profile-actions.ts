import type { CurrentUser } from '@vostrala/api/records/session'
import { defineStore } from 'pinia'
import { accountKey, storeContainer, useAccount } from '../data'
import { apiClient } from '../request'
import { checkUser } from '../session'
import { optimisticPatch } from './optimistic-patch'

const useStore = defineStore('profile-actions', () => {
  const profile = {
    get value(): CurrentUser {
      const user = useAccount().currentUser
      if (!user) throw new Error('请先登录')
      return user
    },
    set value(user) {
      useAccount().currentUser = user
    },
  }
  const { mutateAsync, isLoading, error } = optimisticPatch({
    key: () => accountKey('profile'),
    record: profile,
    send: async (fields) => checkUser(await apiClient.patch<CurrentUser>('/me', fields)),
  })
  return { save: mutateAsync, saving: isLoading, error }
})

/** The `profile-actions` store: saves the signed-in user's profile and says how that goes. */
export const useProfileActions = () => useStore(storeContainer)

export const saveProfile = (fields: Partial<CurrentUser>) => useProfileActions().save(fields)
