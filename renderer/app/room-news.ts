import { effectScope, watch } from 'vue'
import type { Router } from 'vue-router'
import { isRefusal } from '../core/api/outcome'
import { accountSignal, sleepUntil } from '../core/data'
import { fetchResource } from '../core/resources'
import { useSession } from '../core/session'
import { isPageCovered } from '../navigation'
import { lostSeat, unstoppedRoomId, useActiveRoom, useOverlay } from '../seat'
import { isDialogOpen } from '../teaching'
import { frameNotice } from '../ui'

const RETRY_MS = 30_000
/** If a stay ended less than this before its room closed, the closing ended it, not the user. */
const SAME_MOMENT_MS = 5000

const KICKED_TEXT = '你被移出房间'
const CLOSED_TEXT = '房间已解散'

/** Asks the server why the user is no longer in the room. Returns '' if they left by themselves. */
async function findReason(roomId: number): Promise<string> {
  const { items } = await fetchResource('rooms/recent', [1], { force: true })
  const room = items.find(({ id }) => id === roomId)
  if (room?.kicked_at) return KICKED_TEXT
  if (room?.status !== 'closed') return ''
  if (room.closed_reason) return room.closed_reason
  const leftBefore = Date.parse(room.closed_at ?? '') - Date.parse(room.left_at ?? '') > SAME_MOMENT_MS
  // If the host is the last to leave, the room closes. They may have left on another device, and needn't be told.
  const isHost = room.host_user_id === useSession().currentUser.value?.id
  return leftBefore || isHost ? '' : CLOSED_TEXT
}

async function reasonOnceKnown(roomId: number, end: AbortSignal): Promise<string> {
  while (!end.aborted) {
    try {
      return await findReason(roomId)
    } catch (failure) {
      if (isRefusal(failure) && failure.status !== 429) return ''
      await sleepUntil(Date.now() + RETRY_MS, end)
    }
  }
  return ''
}

/**
 * Tells the user, on every page, that they have lost their seat in a room, or that the room's network couldn't be
 * stopped. Returns a function that ends this.
 */
export function tellRoomNews(router: Router): () => void {
  const { activeRoom } = useActiveRoom()
  const told = new Set<string>()
  const stopped = new AbortController()

  const isOnPage = (roomId: number) => {
    const { name, params } = router.currentRoute.value
    return name === 'room' && Number(params.id) === roomId
  }

  const scope = effectScope(true)
  scope.run(() => {
    const { leaveInBackground } = useOverlay()

    watch(lostSeat, async (lost) => {
      if (!lost) return
      const { roomId, closedReason } = lost
      // A newer lost seat doesn't abort this: each gets its notice, even if the reason is only known later.
      const end = AbortSignal.any([stopped.signal, accountSignal()])
      const text =
        closedReason === undefined ? await reasonOnceKnown(roomId, end) : closedReason || CLOSED_TEXT
      // The page of a closed room shows the reason itself.
      const isInSight = isOnPage(roomId) && !isPageCovered() && !isDialogOpen()
      const isRead = text !== KICKED_TEXT && isInSight
      const isBack = activeRoom.value?.id === roomId
      if (end.aborted || isRead || isBack) return
      const about = `lost seat ${roomId}`
      told.add(about)
      frameNotice.show(text, { tone: 'warning', about })
    })
    watch(
      () => activeRoom.value?.id,
      (entered) => {
        if (!entered) return
        // In the next room, these notices would seem to be about that room.
        told.forEach(frameNotice.withdraw)
        told.clear()
      },
    )

    frameNotice.follow(
      () => {
        const roomId = unstoppedRoomId.value
        // The room's own page shows this failure itself.
        if (roomId === null || isOnPage(roomId)) return ''
        return '已退出房间，但本机组网未能停止，请重试退出或重启客户端'
      },
      { label: '重试', run: () => void leaveInBackground(unstoppedRoomId.value ?? undefined) },
    )
  })
  return () => {
    stopped.abort()
    scope.stop()
  }
}
