import type { ServerFrame } from '@vostrala/ws-protocol'

type FrameReceiver = (frame: ServerFrame) => void

/** What the features do with what the server pushes. Each feature registers its own part when it loads. */
export interface PushReceivers {
  // chat
  forwardChatPush: FrameReceiver
  applyServicePresence: (userId: number, online: boolean) => void
  resyncChat: (forced: boolean) => void
  refreshAllInviteRooms: (roomIds?: number[]) => void
  // friends
  handleFriendPush: FrameReceiver
  // rooms
  applyRoomPush: FrameReceiver
  applyActiveRoomPush: FrameReceiver
  renewRoomLeaseNow: () => void
  /** Whether the user is on the way into or out of a room. */
  roomEntryBusy: () => boolean
  // page frame
  /** Goes to the room's page, unless the user is there already. */
  openRoomPage: (roomId: number) => void
  // team voice
  applyRoomTeams: FrameReceiver
  refreshRoomTeams: () => void
  applyVoicePermission: FrameReceiver
  applyVoiceMicrophone: FrameReceiver
  applyVoiceState: FrameReceiver
  // sign-in by phone
  notePhoneLoginTicket: FrameReceiver
}

const receivers: Partial<PushReceivers> = {}
const missed = new Set<string>()

export function registerPushReceivers(part: Partial<PushReceivers>): void {
  Object.assign(receivers, part)
}

export const isRoomEntryBusy = (): boolean => receivers.roomEntryBusy?.() ?? false

/** Hands a push to its feature; says so once when that feature is not there. */
export function deliver<Name extends keyof PushReceivers>(
  name: Name,
  ...args: Parameters<PushReceivers[Name]>
): void {
  const receive = receivers[name] as ((...args: unknown[]) => unknown) | undefined
  if (receive) {
    // A feature that fails must not keep the push from the others.
    new Promise((resolve) => resolve(receive(...args))).catch((error) =>
      console.error('[push] 推送处理失败', name, error),
    )
  } else if (!missed.has(name)) {
    missed.add(name)
    console.warn('[push] 没有功能接收', name)
  }
}
