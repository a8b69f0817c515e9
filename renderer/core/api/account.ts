import type { Identities, RealnameRequest, SteamLibrary } from '@vostrala/api/records/account'
import type { CurrentUser } from '@vostrala/api/records/session'
import { useAccount } from '../data'
import { apiClient } from '../request'
import { changeUser, checkUser, fetchMe } from '../session'
import { accountApi, playerApi, roomApi, securityApi } from './families'
import { withLists } from './lists'
import { defineMutation, happened, repeatable } from './mutation'

/** Stores the changed user, so that every screen shows the change without another request. */
function shown(user: CurrentUser): CurrentUser {
  changeUser(user)
  return user
}

/** Defines a change to the user's own data. After a lost answer, `isDone` checks whether the server has made it. */
const userChange = <Args extends unknown[]>(
  send: (...args: Args) => Promise<CurrentUser>,
  isDone: (user: CurrentUser, ...args: Args) => boolean,
) =>
  defineMutation({
    send: async (...args: Args) => shown(checkUser(await send(...args))),
    invalidates: [],
    effect: async (...args) => {
      const { user } = await fetchMe()
      return isDone(user, ...args) ? { answer: shown(user) } : null
    },
  })

export const getMfaStatus = () => securityApi.mfaStatus()
export const startTotpBinding = () => securityApi.startMFA()
/** Returns no recovery codes if the answer that contained them got lost. The user must then create new ones. */
export const confirmTotpBinding = defineMutation({
  send: (code: string) => securityApi.confirmMFA({ code }),
  invalidates: [],
  effect: async () => ((await getMfaStatus()).enabled ? { answer: { recovery_codes: [] } } : null),
})
export const disableMfa = defineMutation({
  send: async (code: string): Promise<void> => {
    await securityApi.disableMFA({ code })
  },
  invalidates: [],
  effect: async () => happened(!(await getMfaStatus()).enabled),
})
export const regenerateRecoveryCodes = (code: string) => securityApi.regenerateRecoveryCodes({ code })

export const listIdentities = async (): Promise<Identities> =>
  withLists(await accountApi.identities(), 'items')
export const bindPhone = userChange(
  (phone: string, code: string) => accountApi.bindPhone({ phone, code }),
  (user, phone) => user.phone === phone,
)
export const rebindPhone = userChange(
  (oldCode: string, phone: string, code: string) =>
    accountApi.rebindPhone({ old_code: oldCode, phone, code }),
  (user, _oldCode, phone) => user.phone === phone,
)
export const sendEmailCode = (email: string) => accountApi.sendEmailCode({ email })
export const bindEmail = defineMutation({
  send: async (email: string, code: string): Promise<void> => {
    await accountApi.bindEmail({ email, code })
  },
  invalidates: [],
  effect: async (email) => happened((await fetchMe()).user.email === email),
})
export const setPassword = repeatable((body: { password: string }) => accountApi.setPassword(body))

export const listAvatarPresets = async () => (await playerApi.playerListAvatarPresets()).items ?? []

const wearsAnother = ({ avatar_url }: CurrentUser) => avatar_url !== useAccount().currentUser?.avatar_url
export const selectAvatarPreset = userChange(
  (preset: string) => playerApi.playerSelectAvatarPreset({ preset }),
  wearsAnother,
)
export const uploadAvatar = userChange((file: File) => {
  const form = new FormData()
  form.set('file', file)
  return apiClient.upload<CurrentUser>('/me/avatar', form)
}, wearsAnother)

export const getMySteamLibrary = async (): Promise<SteamLibrary> =>
  withLists(await roomApi.playerRoomMySteamLibrary(), 'games')

const getRealname = () => playerApi.playerRealnameStatus()
export const realnameApi = {
  get: getRealname,
  /**
   * `_before` is the id of the last verification. If the server has a newer one, a request whose answer was lost isn't
   * sent again: each verification uses up one of the user's few tries.
   */
  start: defineMutation({
    send: (person: RealnameRequest, _before: number) => playerApi.playerRealname(person),
    invalidates: [],
    effect: async (_person, before) => {
      const now = await getRealname()
      return now.id === before ? null : { answer: now }
    },
  }),
  refresh: (id: number) => playerApi.playerRealnameRefresh(id),
  cancel: repeatable((id: number) => playerApi.playerRealnameCancel(id)),
}
