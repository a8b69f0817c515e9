/*
 * Decides what the client does with each type of push. A push either goes to features at once,
 * mostly through `deliver`, or marks data as changed in the invalidation queue, which refreshes it
 * a little later; several do both. Fields that come from the server are checked before they are
 * used as ids or counts, here or in the function that receives them. The type of `pushHandlers`
 * demands an entry for every type of push, so those without effect are listed with `ignore`.
 */
import { isId } from '@vostrala/api/id'
import type { Push, PushType } from '@vostrala/ws-protocol'
import { applyServicePresence, forwardChatPush, resyncChat } from '../../chat'
import { bridge } from '../../core/bridge'
import { applyClubOnlineCounts, refreshClubRoomDetails } from '../../core/data'
import { forwardTicketPush } from '../../diagnostics'
import { notePhoneLoginTicket } from '../../login'
import { handleFriendPush } from '../../people'
import { acceptPushedQuality, applyActiveRoomPush, applyRoomPush, renewRoomLeaseNow } from '../../seat'
import {
  applyRoomTeams,
  applyVoiceMicrophone,
  applyVoicePermission,
  applyVoiceState,
  refreshRoomTeams,
} from '../../voice'
import { gatheringOpened } from '../gathering-start'
import { deliver } from './deliver'
import {
  queueFullResync,
  queueInvalidation,
  queueLobbyUpdate,
  queueNames,
  queueRoomInvalidation,
  refreshCatalog,
} from './invalidation-queue'
import { parseMedalAwards, queueTitleAwards, showEventReminder } from './notices'

/**
 * Makes one handler out of several receivers. It doesn't wait for a receiver that works
 * asynchronously: the next one starts as soon as the previous call has returned.
 */
const to =
  <P extends Push>(...receivers: ((push: P) => void)[]) =>
  (push: P) =>
    receivers.forEach((receiver) => deliver(receiver, push))

/** For pushes that concern other clients of the platform. */
const ignore = () => {}

/** Returns the online counts by club id, or undefined if any of them isn't plausible. */
function readOnlineCounts(value: unknown): Map<number, number> | undefined {
  // An array is an object too, and its indexes would be read as club ids.
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined
  const counts = Object.entries(value).map(([id, count]) => [Number(id), count] as const)
  // One bad entry rejects all the counts: `{ "5": 3, "6": -1 }` gives undefined, as does an empty
  // object. The caller then has the lists of clubs loaded again.
  const valid = counts.every(([id, count]) => isId(id) && Number.isSafeInteger(count) && count >= 0)
  return valid && counts.length > 0 ? new Map(counts) : undefined
}

/**
 * Without a list of domains the whole push is dropped, even if it has counts. With `['clubs',
 * 'events']` and the counts `{ "5": 3 }`, the count is applied and only `events` is queued. If
 * just `clubs` is named, nothing is left to queue and no refresh is started.
 */
function resourcesChanged({ domains, club_online_counts }: Push<'push.resources'>): void {
  if (!Array.isArray(domains)) return
  const names = domains.filter((name) => typeof name === 'string')
  const counts = readOnlineCounts(club_online_counts)
  if (counts) applyClubOnlineCounts(counts)
  // A push with counts means that nothing else has changed in the lists of clubs. They needn't be loaded again.
  queueNames(counts ? names.filter((name) => name !== 'clubs' && name !== 'club-detail') : names)
}

/**
 * Without a valid conversation id nothing is started. Nobody waits for the result here, so a
 * failed start is ignored.
 */
function repairRequested({ conversation_id: conversationId }: Push<'push.repair.inspect_request'>): void {
  if (isId(conversationId))
    bridge()
      .stewardRepair.start({}, false, conversationId)
      .catch(() => {})
}

/**
 * Counts only if both ids name the same user. A presence other than the two known words is
 * dropped, not taken for offline.
 */
function stewardPresence(push: Push<'push.steward.presence'>): void {
  const { user_id: userId, service_member_user_id: memberId, presence } = push
  if (isId(userId) && userId === memberId && (presence === 'online' || presence === 'offline'))
    deliver(applyServicePresence, userId, presence === 'online')
}

/** What each push does. Several receivers of one push run in the order given here. */
export const pushHandlers: { [Type in PushType]: (push: Push<Type>) => void } = {
  'push.message': to(forwardChatPush),
  'push.message.revoked': to(forwardChatPush),
  'push.mention': to(forwardChatPush),
  'push.typing': to(forwardChatPush),
  'push.steward.typing': to(forwardChatPush),
  'push.conv.read': to(forwardChatPush),
  'push.conv.settings': to(forwardChatPush),
  'push.conv.left': to(forwardChatPush),
  'push.repair.inspect_request': repairRequested,
  'push.steward.presence': stewardPresence,
  'push.presence': to(handleFriendPush),
  'push.friend.request': to(handleFriendPush),
  'push.friend.accepted': to(handleFriendPush),

  'push.profile': () => queueInvalidation('player-card', 'leaderboard'),
  'push.club.updated': ({ club_id }) => {
    queueInvalidation('clubs', 'club-detail', 'club-pricing', 'pricing', 'room-games')
    // This is called at once, while the resources above wait for the queue.
    if (typeof club_id === 'number') void refreshClubRoomDetails(club_id)
  },
  'push.resources': resourcesChanged,
  'push.membership': () =>
    queueInvalidation(
      'referral-status',
      'referral-records',
      'account',
      'club-detail',
      'club-pricing',
      'events',
      'my-registrations',
      'room-events',
      'ticket-status',
      'ticket-ledger',
      'pricing',
      'announcements',
    ),

  'push.room.members': (push) => {
    // `to` wouldn't do here, because the last step takes the room's id, not the push. Both
    // features get the push before the refresh is queued.
    deliver(applyRoomTeams, push)
    deliver(applyRoomPush, push)
    queueRoomInvalidation(push.room_id)
  },
  'push.room.state': (push) => {
    deliver(applyRoomPush, push)
    deliver(applyActiveRoomPush, push)
    // The id is checked by the queue. The three names are queued even if it isn't valid.
    queueRoomInvalidation(push.room_id, 'growth', 'exp-ledger', 'leaderboard')
  },
  'push.room.netq': acceptPushedQuality,
  'push.room.teams': to(applyRoomTeams),
  'push.lobby': queueLobbyUpdate,
  'push.gathering.host': ({ room_id: roomId }) => isId(roomId) && gatheringOpened(roomId),
  'push.net.rotated': () => deliver(renewRoomLeaseNow),
  'push.net.revoked': to(applyActiveRoomPush, applyRoomPush),
  'push.voice.permission': to(applyVoicePermission),
  'push.voice.microphone': to(applyVoiceMicrophone),
  'push.voice_state': to(applyVoiceState),
  'push.voice.channels': ignore,

  'push.qr.scanned': to(notePhoneLoginTicket),
  'push.event.reminder': showEventReminder,
  'push.medal.awarded': (push) => {
    // The award is announced from the push itself. The lists that it changes are loaded again with
    // the next flush.
    queueTitleAwards(parseMedalAwards(push))
    queueInvalidation('growth', 'medals', 'player-card', 'exp-ledger', 'leaderboard')
  },
  'push.catalog': () => {
    // The catalogue is refreshed through the bridge at once. The resources named next wait for the
    // flush.
    refreshCatalog()
    queueInvalidation('room-games', 'game-tags')
  },
  'push.ticket.message': to(forwardTicketPush),
  'push.ticket.status': to(forwardTicketPush),
  'push.ticket.edit': to(forwardTicketPush),
  'push.ticket.updated': to(forwardTicketPush),
  'push.support.note': ignore,
  'push.support.note.edit': ignore,
  'push.support.note.delete': ignore,
  'push.support.queue': ignore,
  'push.audit.message': ignore,
  'push.audit.rejected': ignore,
  'push.audit.recheck': ignore,

  'ctl.ready': () => {
    // Chat is resynchronised directly, because a flush for a full resync doesn't do it by itself.
    deliver(resyncChat, false)
    queueFullResync()
  },
  'ctl.desync': () => {
    deliver(resyncChat, true)
    // Only a desync asks for the room's teams again. Otherwise both control messages lead to the
    // same full refresh.
    deliver(refreshRoomTeams)
    queueFullResync()
  },
  'ctl.pong': ignore,
  'ctl.subs.reload': ignore,
}
