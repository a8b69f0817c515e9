import type { CurrentUser } from '@vostrala/api/records/session'
import { defineStore } from 'pinia'
import { accountKey, storeContainer, useAccount } from '../data'
import { apiRequest } from '../request'
import { checkUser, signInLimit } from '../session'
import { optimisticPatch } from './optimistic-patch'

function signedInUser(): CurrentUser {
  const user = useAccount().currentUser
  if (!user) throw new Error('请先登录')
  return user
}

const useStore = defineStore('profile-actions', () => {
  const { mutateAsync, isLoading, error } = optimisticPatch({
    key: () => accountKey('profile'),
    // The next save waits for this one: without an end, a stalled connection would hold all of them.
    send: async (fields) =>
      checkUser(await apiRequest<CurrentUser>('/me', { method: 'PATCH', body: fields, ...signInLimit })),
    fallback: signedInUser,
    accessor: { get: signedInUser, set: (user) => (useAccount().currentUser = user) },
  })
  return { save: mutateAsync, saving: isLoading, error }
})

/** The `profile-actions` store: saves the signed-in user's profile and says how that goes. */
const useProfileActions = () => useStore(storeContainer)

export const saveProfile = (fields: Partial<CurrentUser>) => useProfileActions().save(fields)
