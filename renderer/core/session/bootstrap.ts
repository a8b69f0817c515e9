import type { DeviceInfo } from '@vostrala/api/records/session'
import { readonly, ref } from 'vue'
import { bridge } from '../bridge'
import { getToken, loadSavedAccounts, setOverlayBackends, signOutLocally } from '../request'
import { resumeLastAccount, resumeOnlineSession } from './online-session'

/** How long the start screen waits for a server that doesn't answer. */
const RESUME_MS = 15_000

let bootstrap: Promise<void> | undefined
const settled = ref(false)

/** True once it is known whether a user is signed in. */
export const ready = readonly(settled)

export async function loadOverlayBackends(): Promise<void> {
  try {
    setOverlayBackends((await bridge().app.info()).overlayBackends ?? [])
  } catch (error) {
    console.error('[api] 取不到本机组网后端，进房会拿不到租约', error)
  }
}

/** Continues the session that the main process kept during a reload of the page, else signs in the last account. */
async function resume(): Promise<void> {
  await resumeOnlineSession()
  if (!getToken()) await resumeLastAccount()
}

async function restore(): Promise<void> {
  await Promise.all([
    loadOverlayBackends(),
    // Without the saved accounts, the user can still sign in with a password.
    loadSavedAccounts().catch((error) => console.error('[api] 读取已保存的账号失败', error)),
  ])
  const outOfTime = new Promise((_resolve, reject) => setTimeout(reject, RESUME_MS))
  await Promise.race([resume(), outOfTime]).catch(() => {
    // A refused session is already signed out. One that couldn't be checked must be signed out here. Otherwise its
    // online id would be sent with the next account, and the server would take that for a sign-in elsewhere.
    if (getToken()) signOutLocally('没能自动登录，请重新选择账号进入。')
  })
  settled.value = true
}

/** Restores the session once; every screen and route guard waits for the same promise. */
export const ensureSession = (): Promise<void> => (bootstrap ??= restore())

/** Returns what the server stores with a sign-in. Undefined if the main process doesn't answer. */
export async function getDeviceInfo(): Promise<DeviceInfo | undefined> {
  try {
    const { version, platform, arch, deviceId, deviceHash } = await bridge().app.info()
    return { version, platform, arch, device_id: deviceId, device_hash: deviceHash }
  } catch {
    return undefined
  }
}
