import type { Identities, SteamLibrary } from '@vostrala/api/records/account'
import type { CurrentUser } from '@vostrala/api/records/session'
import { apiClient } from '../request'
import { changeUser, checkUser } from '../session'
import { accountApi, playerApi, roomApi, securityApi } from './families'
import { withLists } from './lists'

/** Every screen shows the user's new state without another request. */
async function updated(reply: Promise<CurrentUser>): Promise<CurrentUser> {
  const user = checkUser(await reply)
  changeUser(user)
  return user
}

export const getMfaStatus = () => securityApi.mfaStatus()
export const startTotpBinding = () => securityApi.startMFA()
export const confirmTotpBinding = (code: string) => securityApi.confirmMFA({ code })
export const disableMfa = (code: string) => securityApi.disableMFA({ code })
export const regenerateRecoveryCodes = (code: string) => securityApi.regenerateRecoveryCodes({ code })

export const listIdentities = async (): Promise<Identities> =>
  withLists(await accountApi.identities(), 'items')
export const bindPhone = (phone: string, code: string) => updated(accountApi.bindPhone({ phone, code }))
export const rebindPhone = (oldCode: string, phone: string, code: string) =>
  updated(accountApi.rebindPhone({ old_code: oldCode, phone, code }))
export const sendEmailCode = (email: string) => accountApi.sendEmailCode({ email })
export const bindEmail = (email: string, code: string, extra: Record<string, unknown> = {}) =>
  accountApi.bindEmail({ email, code, ...extra })
export const setPassword = (body: { password: string }) => accountApi.setPassword(body)

export const listAvatarPresets = async () => (await playerApi.playerListAvatarPresets()).items ?? []
export const selectAvatarPreset = (preset: string) => updated(playerApi.playerSelectAvatarPreset({ preset }))

export function uploadAvatar(file: File): Promise<CurrentUser> {
  const form = new FormData()
  form.set('file', file)
  return updated(apiClient.upload<CurrentUser>('/me/avatar', form))
}

export const getMySteamLibrary = async (): Promise<SteamLibrary> =>
  withLists(await roomApi.playerRoomMySteamLibrary(), 'games')

export const realnameApi = {
  get: () => playerApi.playerRealnameStatus(),
  start: (name: string, idNumber: string, consent: boolean, consentVersion?: string) =>
    playerApi.playerRealname({ name, id_number: idNumber, consent, consent_version: consentVersion }),
  refresh: (id: number) => playerApi.playerRealnameRefresh(id),
  cancel: (id: number) => playerApi.playerRealnameCancel(id),
}
