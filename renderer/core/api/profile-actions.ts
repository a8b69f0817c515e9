/*
 * Sends changed fields of the signed-in user to `/me`. A call of `saveProfile` gets the store on
 * demand and passes the fields to an optimistic patch, which reads, changes and reloads the user
 * through the three functions under `record`. The reply goes through `checkUser` before it becomes
 * the result.
 */
import type { CurrentUser } from '@vostrala/api/records/session'
import { defineStore } from 'pinia'
import { storeContainer, useAccount } from '../data'
import { apiRequest } from '../request'
import { changeUser, checkUser, refreshMe } from '../session'
import { repeatable } from './mutation'
import { optimisticPatch } from './optimistic-patch'

/**
 * Throws instead of returning undefined, so the patch below can count on a user.
 */
function signedInUser(): CurrentUser {
  const user = useAccount().currentUser
  if (!user) throw new Error('请先登录')
  return user
}

const useStore = defineStore('profile-actions', () => {
  const { mutateAsync, isLoading, error } = optimisticPatch({
    record: { get: signedInUser, change: changeUser, reload: refreshMe },
    send: repeatable(async (fields: Partial<CurrentUser>) =>
      checkUser(await apiRequest<CurrentUser>('/me', { method: 'PATCH', body: fields })),
    ),
  })
  return { save: mutateAsync, saving: isLoading, error }
})

/** The `profile-actions` store. It saves the signed-in user's profile, and tells if that is running or has failed. */
const useProfileActions = () => useStore(storeContainer)

export const saveProfile = (fields: Partial<CurrentUser>) => useProfileActions().save(fields)
