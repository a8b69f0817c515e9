import { effectScope, watch } from 'vue'
import { bridge } from '../../core/bridge'
import { socialPreferencesQuery } from '../../core/social-preferences'
import { socketReady, socketState } from '../../core/socket'
import { playNoticeSound } from './notice-sound'
import { createChatNotices } from './notices'
import { handleChatPush, type ChatPush } from './pushes'
import { conversationOnScreen, useChat } from './shared-store'
import { signedInUserId } from './state'

const POLL_MS = 10_000

let handlePush: ((push: ChatPush) => void) | undefined

function pollWhileSocketIsDown() {
  let poll: ReturnType<typeof setInterval> | undefined
  watch(
    [socketReady, signedInUserId],
    ([ready, userId], [wasReady]) => {
      // If the client itself has closed the socket, the state is `idle`. The user is signing out and needs no resync.
      if (wasReady && !ready && userId !== null && socketState.value !== 'idle') resyncChat(true)
      if (ready || userId === null) {
        clearInterval(poll)
        poll = undefined
      } else poll ??= setInterval(() => resyncChat(false), POLL_MS)
    },
    { immediate: true },
  )
}

/** Keeps the conversations up to date, and tells the main process whether the user wants notifications. */
export function startChatSync({ notifications }: { notifications: boolean }): void {
  if (handlePush) return
  const chat = useChat()
  const social = socialPreferencesQuery()
  const isEnabled = () => notifications && social.preferences.notifications_enabled
  const notices = createChatNotices(chat, isEnabled, playNoticeSound)

  // A detached scope, because the sync must run as long as the page, whichever view has started it.
  effectScope(true).run(() => {
    watch(
      [signedInUserId, isEnabled],
      ([userId, enabled], [previousUserId]) => {
        if (userId !== previousUserId) notices.forgetClubSound()
        bridge().notifications.configure({ userId, enabled })
        bridge().notifications.view(conversationOnScreen())
      },
      { immediate: true, flush: 'sync' },
    )
    pollWhileSocketIsDown()
  })
  handlePush = (push) => handleChatPush(chat, notices, push)
}

export const forwardChatPush = (push: ChatPush): void => handlePush?.(push)
export const resyncChat = (resetPresence: boolean): void => void useChat().resync(resetPresence)
export const applyServicePresence = (memberId: number, online: boolean): void =>
  useChat().applyServicePresence(memberId, online)
/** The number of unread messages in all conversations. */
export const unreadCount = (): number => useChat().unreadCount()
