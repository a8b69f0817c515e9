import type { VoiceToken } from '@vostrala/api/records/voice'
import { watch } from 'vue'
import { getVoiceToken } from '../../core/api/voice'
import { useLatest } from '../../core/data'
import { exitSettled, isRoomGoneError, refreshActiveRoom, useActiveRoom } from '../../seat'
import { MUTED_BY_HOST_TEXT } from '../error-text'
import type { MediaRoom } from '../media'
import { isPushToTalk, micOnJoinWanted } from '../preferences/settings'
import { rememberVoicedRoom } from '../preferences/voiced-rooms'
import { membershipOf } from '../teams/membership'
import { useRoomTeams } from '../teams/store'
import type { VoiceContext } from './context'

/*
 * idle, error              a join starts                           → connecting
 * connecting               the media room is connected             → connected
 * connecting               token, media client or connection fail  → error
 * connected                the media client reconnects             → reconnecting, and back
 * connected, reconnecting  the media client gives up               → reconnecting, then connecting (new team) or error
 * any                      the user leaves                         → idle
 */

const LOST_TEXT = '语音连接已断开，请重新加入'

const loadMediaClient = () => import('../media')

export type VoiceSession = ReturnType<typeof createSession>

/** Joins and leaves the voice of the active room, in the channel of the user's team. */
export function createSession(context: VoiceContext) {
  const { state, channel, wanted, notify } = context
  const { activeRoom } = useActiveRoom()
  const teams = useRoomTeams()

  let media: MediaRoom | null = null
  /** Aborted by every join and every leave. */
  const latest = useLatest()
  let joining: { roomId: number; done: Promise<void> } | null = null
  /** Pushes that arrive during a join. They are newer than its token and are applied after it. Null without a join. */
  let afterToken: (() => void)[] | null = null
  /** The room for which the last token was received. It is kept when the user changes teams or loses the connection. */
  let voicedRoom: number | null = null
  /** Whether the next room opens the microphone, too. Only set in push-to-talk, where the key must still be pressed. */
  let talkIntent: boolean | undefined
  let teamChain = Promise.resolve()

  const micIntent = () => state.micPending ?? wanted.mic

  function join(roomId: number, mic?: boolean, deaf?: boolean): Promise<void> {
    if (joining?.roomId === roomId && state.roomId === roomId) return joining.done
    if (state.roomId !== null || roomId !== activeRoom.value?.id) return Promise.resolve()
    const done = open(roomId, mic, deaf).finally(() => {
      if (joining?.done === done) joining = null
    })
    joining = { roomId, done }
    return done
  }

  async function open(roomId: number, mic: boolean | undefined, deaf = false) {
    const run = latest.begin()
    Object.assign(state, { roomId, status: 'connecting', error: '' })
    context.notice.withdraw('connection')
    afterToken = []

    let room: MediaRoom | undefined
    try {
      const token = await getVoiceToken(roomId)
      if (run.aborted) return
      voicedRoom = roomId
      channel.id = token.channel_id ?? 0
      channel.revision = token.channel_revision ?? 0
      state.deafened = wanted.deaf = deaf
      // This is set before connecting, because a change of teams may abort the join and then needs it.
      wanted.mic =
        token.can_publish !== false && (mic ?? (isPushToTalk() ? talkIntent : undefined) ?? micOnJoinWanted())

      const { createMediaRoom } = await loadMediaClient()
      if (run.aborted) return
      media = room = createMediaRoom(context, handleVoiceDisconnected)
      await room.connect(token)
      if (run.aborted) return
      enter(token)
    } catch (error) {
      if (room === media) media = null
      void room?.close()
      if (!run.aborted) fail(roomId, error)
      return
    }

    room.followOutputPreference()
    rememberVoicedRoom(roomId)
    context.sendVoiceState()
    void teams.refresh()
    if (state.canPublish && wanted.mic) await room.microphone.set(true).catch(notify)
  }

  function enter({ can_publish, participants }: VoiceToken) {
    state.canPublish = can_publish !== false
    if (!state.canPublish) context.warn(MUTED_BY_HOST_TEXT, 'permission')
    state.participants = participants
    state.status = 'connected'
    const pushes = afterToken
    afterToken = null
    pushes?.forEach((apply) => apply())
    // The old claim is kept until here, because it shows whether another device has taken the microphone.
    context.claim.reset()
  }

  function fail(roomId: number, error: unknown) {
    afterToken = null
    const message = error instanceof Error ? error.message : '加入语音失败'
    Object.assign(state, { roomId: null, status: 'error', error: message })
    notify(error, 'connection')
    if (isRoomGoneError(error)) void refreshActiveRoom(roomId)
  }

  async function leave(keepIntent = false): Promise<void> {
    state.phoneVoiceOpen = false
    wanted.mic = micIntent()
    if (!keepIntent) {
      if (voicedRoom !== null) talkIntent = isPushToTalk() ? wanted.mic : undefined
      voicedRoom = null
      // The next room must not wait for the last change of teams in this one.
      teamChain = Promise.resolve()
      wanted.mic = wanted.deaf = state.switchingTeams = false
      context.claim.reset()
    }
    latest.end()
    joining = afterToken = null
    context.sendVoiceState({ left: true })

    const closed = media?.close()
    media = null
    Object.assign(state, {
      roomId: null,
      status: 'idle',
      error: '',
      micEnabled: false,
      micPending: null,
      deafened: false,
      participants: [],
      speakers: [],
      gateLevel: null,
    })
    await closed
  }

  const teamChangeSettled = () =>
    new Promise((resolve) => watch(() => teams.pending, resolve, { once: true }))

  /** Called when the connection has ended. Joins again if the user's team has changed. Otherwise reports an error. */
  async function handleVoiceDisconnected(isReplaced = false) {
    const left = leave(true)
    // Another client of the account has replaced this one. The next change of teams must not connect this client again:
    // the two clients would replace each other forever.
    if (isReplaced) {
      voicedRoom = null
      state.switchingTeams = false
    }
    const run = latest.begin()
    state.status = 'reconnecting'
    await left
    // Leaving the room also ends the voice connection, which is no error. This waits until a running exit has ended.
    await exitSettled()
    if (run.aborted) return
    await teams.refresh()
    await teamChain
    while (!run.aborted && teams.pending) {
      await teamChangeSettled()
      await teamChain
    }
    if (run.aborted) return
    Object.assign(state, { status: 'error', error: LOST_TEXT })
    notify(LOST_TEXT, 'connection')
  }

  async function moveToOwnTeam() {
    const roomId = activeRoom.value?.id
    const membership = membershipOf(teams.snapshot, context.userId())
    if (roomId !== voicedRoom || !membership) return
    if (membership.team_id === channel.id) {
      channel.revision = membership.revision
      if (state.status === 'connected') context.sendVoiceState()
      return
    }
    state.switchingTeams = true
    try {
      await leave(true)
      // If voice was left completely meanwhile, for example by signing out, it must not be joined again.
      if (voicedRoom === roomId) await join(roomId, wanted.mic, wanted.deaf)
    } finally {
      if (voicedRoom === roomId) state.switchingTeams = false
    }
  }

  return {
    join,
    leave,
    media: () => media,
    followTeam: () => void (teamChain = teamChain.then(moveToOwnTeam).catch(notify)),
    forgetTalkIntent: () => void (talkIntent = undefined),
    /** Calls `apply` now or after a running join, whose token would overwrite the change with an older state. */
    whenJoined: (apply: () => void) => void (afterToken ? afterToken.push(apply) : apply()),
  }
}
