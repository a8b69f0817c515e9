import { computed, onBeforeUnmount, onMounted, ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { startChatSync } from '../chat'
import { watchMembershipAlarm } from '../clubs'
import { bridge } from '../core/bridge'
import { loadCatalog } from '../core/catalog'
import { hydratePeople } from '../core/directories'
import { installErrorHooks } from '../core/errors'
import { updateSavedAccount } from '../core/request'
import { ensureSession, useSession } from '../core/session'
import { closeSocket, connectSocket } from '../core/socket'
import { startUpdateChecks, stopUpdateChecks } from '../core/updates'
import { watchClipboardJoinCode } from '../rooms'
import { useOverlay } from '../seat'
import { finishRoomOnboarding, finishSoftwareOnboarding } from '../teaching'
import { bindWindowVisibility, trackWindowMaximized } from '../ui'
import { bindDeepLinks } from './deep-links'
import { startPushRouting } from './push'
import { syncTray } from './tray-sync'
import { syncVoiceWidget } from './voice-widget'

type Stop = () => void

function finishTours() {
  finishRoomOnboarding()
  finishSoftwareOnboarding()
}

/**
 * Starts everything that runs while the page is shown. The window's services start at once, and the account's services
 * when it is known who is signed in. All of them stop with the root view.
 */
export function usePageServices() {
  const route = useRoute()
  const router = useRouter()
  const { currentUser } = useSession()
  const { leaveInBackground } = useOverlay()
  const userId = computed(() => currentUser.value?.id)
  const booted = ref(false)
  const failed = ref(false)
  const stopVoiceWidget = syncVoiceWidget()
  let shown = false
  let ofWindow: Stop[] = []
  let ofAccount: Stop[] = []
  let stopCatalog: Stop | undefined
  let stopErrorHooks: Stop | undefined

  watch(userId, finishTours)
  watch(
    () => route.meta.public,
    (isPublic) => isPublic && finishTours(),
  )
  watch(
    () => userId.value !== undefined,
    (signedIn) => bridge().shell.setState({ signedIn }),
    { immediate: true },
  )

  function enter(id: number) {
    void hydratePeople(id)
    connectSocket()
    bridge()
      .app.reportLifecycle('launch')
      .catch(() => {})
  }

  function leave(account: number | undefined) {
    closeSocket()
    void leaveInBackground()
    if (route.meta.public) return
    // `account`: the sign-in page leads only this user back here, because another user must not land in their room.
    void router.replace({ name: 'login', query: { redirect: route.fullPath, account } })
  }

  function startOfAccount() {
    startChatSync({ notifications: true })
    // Starts before the socket connects, so that the first message isn't missed.
    ofAccount = [startPushRouting()]
    if (userId.value !== undefined) enter(userId.value)
    startUpdateChecks(() => userId.value)
    ofAccount.push(
      // If this watched while the session is restored, `enter` would run twice and report two launches.
      watch(userId, (id, before) => (id === undefined ? leave(before) : enter(id))),
      watch(currentUser, (user) => {
        if (user) updateSavedAccount(user).catch((error) => console.warn('[preferences] 账号未能保存', error))
      }),
      bindDeepLinks(router),
      watchClipboardJoinCode(router),
      watchMembershipAlarm(),
    )
    stopCatalog = loadCatalog()
    const room = import('./room-services').then(({ startRoomServices }) =>
      shown ? startRoomServices(router) : () => {},
    )
    ofAccount.push(() => void room.then((stop) => stop()))
  }

  onMounted(async () => {
    shown = true
    stopErrorHooks = installErrorHooks()
    ofWindow = [trackWindowMaximized(), bindWindowVisibility(), syncTray(router)]
    try {
      await ensureSession()
    } catch (error) {
      console.error('[app] 恢复登录状态失败', error)
      failed.value = true
      return
    }
    if (!shown) return
    booted.value = true
    startOfAccount()
  })

  onBeforeUnmount(() => {
    shown = false
    finishTours()
    stopUpdateChecks()
    for (const stop of [stopVoiceWidget, ...ofAccount, ...ofWindow.reverse(), stopCatalog, stopErrorHooks])
      stop?.()
    closeSocket()
  })

  return { booted, failed }
}
