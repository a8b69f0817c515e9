/*
 * Decides on each tick whether an observation may start, and runs at most one at a time. A target
 * must keep the same key for a delay before its observation starts, and starts are separated by a
 * pause that outlasts a change of room. While an observation runs, its own timer compares the key
 * again and aborts it once the target has changed. The login owns all this state: a new one clears
 * the history, the wait and the pause. Finished observations are kept for a limited time and
 * reported as copies.
 */
import { randomUUID } from 'node:crypto'
import { isIPv4 } from 'node:net'
import type { OnlineSession, OverlayState } from '../../../../bridge'
import { systemClock, type Clock } from '../../../system/clock'
import type { Fields, RoomRecord } from '../../shapes'
import { MOST_GAMES, type GameProcess } from '../games/process-list'
import { trimLanEvidence, type ObservationTarget } from './lan-observation'

/**
 * Measured from start to start, not from the end of the previous observation.
 */
const PAUSE_MS = 900_000
const LIMIT_MS = 60_000
const CHECK_MS = 250
const RETENTION_MS = 1_800_000
const MOST_KEPT = 4
/** The start is delayed by up to this time, so that the members of a room don't all begin at once. */
const SPREAD_MS = 30_000

interface LanDiscoveryObservation extends ObservationTarget {
  id: string
  started_at: string
  status: 'running' | 'observed' | 'cancelled' | 'unavailable'
  purpose: 'lan_discovery_observation_not_lobby_success'
  evidence?: Fields
  finished_at?: string
}

export interface LanObservationSchedule extends RoomRecord {
  schema_version: 1
  captured_at: string
  purpose: 'collection_eligibility_not_lobby_state'
  status:
    | 'inactive'
    | 'not_observed'
    | 'not_required'
    | 'deferred'
    | 'collecting'
    | 'cancelling'
    | 'unavailable'
  reason?: string
  epoch?: number | null
  selected_game_count?: number
  room_peer_count?: number
  next_attempt_at?: string
}

export type LanDiscoveryObserver = ReturnType<typeof createLanDiscoveryObserver>

interface Deps {
  session: () => OnlineSession | null
  room: () => OverlayState
  /** Whether the room's lease asks for broadcast, because its games look for each other on the local network. */
  required: () => boolean
  anchor: () => string | null
  games: () => GameProcess[]
  collect: (target: ObservationTarget, signal: AbortSignal) => Promise<Fields>
  report: (observation: Fields) => void
  clock?: Clock
  baseDelayMs?: number
}

/**
 * Gives the same number for the same text, between 0 and 2^32 - 1. For `ab` it is 97 * 31 + 98 =
 * 3105. `>>> 0` keeps it from being negative, so the remainder used for the delay is never
 * negative either.
 */
function hashOf(text: string): number {
  let hash = 0
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) >>> 0
  return hash
}

/**
 * Examines now and then how a game's search for players on the local network passes through the room network. Starts by
 * itself while a game runs, once room and peer are stable. Never proves that a lobby was found.
 */
export function createLanDiscoveryObserver({ clock = systemClock, baseDelayMs = 15_000, ...deps }: Deps) {
  // The login that the state below belongs to; empty while nobody is signed in.
  let owner = ''
  // The target being waited for, and when it was first seen. Null if there is nothing to observe.
  let ready: { key: string; since: number; delay: number } | null = null
  // On the scale of `clock.now()`, not of the wall clock.
  let nextAttempt = 0
  let current: AbortController | null = null
  let history: { since: number; observation: LanDiscoveryObservation }[] = []
  let isDisposed = false

  const iso = (ms = clock.wall()) => new Date(ms).toISOString()

  // The token is part of the key, so a new token counts as a new login even if the session's id
  // stays the same.
  function loginKey(): string {
    const session = deps.session()
    return session ? `${session.id}:${session.token}` : ''
  }

  const isReady = ({ phase, roomId, virtualIp }: OverlayState) =>
    (phase === 'online' || phase === 'degraded') && Boolean(roomId && virtualIp)

  // Leaves out entry nodes, the own address and whatever isn't IPv4. Sorting makes the choice
  // independent of the order of the room's list, which would otherwise change the key and restart
  // the wait.
  const playersIn = ({ peers, virtualIp: own }: OverlayState) => {
    const addresses = peers.flatMap(({ entry, virtualIp: ip }) =>
      !entry && ip && ip !== own && isIPv4(ip) ? [ip] : [],
    )
    return [...new Set(addresses)].toSorted()
  }

  function chooseTarget(): ObservationTarget | null {
    const room = deps.room()
    const games = deps.games().slice(0, MOST_GAMES)
    const players = playersIn(room)
    if (!deps.required() || !isReady(room) || games.length === 0 || players.length === 0) return null
    // The anchor is used only while it is among the players; otherwise the first address is taken.
    const peer = players.find((ip) => ip === deps.anchor()) ?? players[0]!
    return { room_id: room.roomId!, epoch: room.epoch, local_ip: room.virtualIp!, peer_ip: peer, games }
  }

  // The games aren't part of the key. One that starts or ends doesn't disturb the observation as
  // long as another still runs.
  const keyOf = (target: ObservationTarget | null) =>
    target && JSON.stringify([loginKey(), target.room_id, target.epoch, target.local_ip, target.peer_ip])

  // The age counts from the start of an observation, and the newest entries are kept.
  function prune() {
    history = history.filter(({ since }) => clock.now() - since <= RETENTION_MS).slice(-MOST_KEPT)
  }

  async function observe(target: ObservationTarget, key: string) {
    const running = new AbortController()
    current = running
    const login = owner
    const since = clock.now()
    // Compares with the login at the start, because `owner` may have changed by the time the
    // collection ends.
    const isOurs = () => !isDisposed && loginKey() === login
    const observation: LanDiscoveryObservation = {
      ...target,
      id: randomUUID(),
      started_at: iso(),
      status: 'running',
      purpose: 'lan_discovery_observation_not_lobby_success',
    }
    // Ticks are seconds apart, so the observation checks for itself in between.
    function abortWhenStale() {
      try {
        if (isOurs() && keyOf(chooseTarget()) === key) return
      } catch {
        // The room can't be read while it changes. It isn't the observed room any more, so the observation is aborted.
      }
      running.abort()
    }
    const stopChecking = clock.every(CHECK_MS, abortWhenStale)
    const stopLimit = clock.after(LIMIT_MS, () => running.abort())
    try {
      observation.evidence = trimLanEvidence(await deps.collect(target, running.signal))
      // The collection can return evidence even after an abort, so the signal decides on the
      // status.
      observation.status = running.signal.aborted ? 'cancelled' : 'observed'
    } catch {
      observation.status = running.signal.aborted ? 'cancelled' : 'unavailable'
    }
    stopChecking()
    stopLimit()
    // Cleared only once the collection has settled. Until then an aborted one still blocks the
    // next, so two never overlap.
    if (current === running) current = null

    const { roomId, epoch, virtualIp } = deps.room()
    const isSameRoom = roomId === target.room_id && epoch === target.epoch && virtualIp === target.local_ip
    // A result from another login or room is dropped. If just the game or the peer has gone, it is
    // kept as `cancelled`.
    if (!isOurs() || !isSameRoom) return
    observation.finished_at = iso()
    history.push({ since, observation })
    prune()
    // The copy keeps a receiver from changing the entry in the history.
    deps.report(structuredClone({ ...observation }))
  }

  function look() {
    const login = loginKey()
    // Must come first: the pause and the wait of the previous login would otherwise hold for the
    // new one.
    if (login !== owner) {
      owner = login
      history = []
      ready = null
      nextAttempt = 0
      current?.abort()
    }
    const target = login ? chooseTarget() : null
    const key = keyOf(target)
    if (!target || !key) {
      ready = null
      current?.abort()
      return
    }
    const now = clock.now()
    // A new key only starts the wait. With the default base, the delay lies between 15,000 and
    // 44,999 ms and depends on the key, so it is the same if the target returns.
    if (ready?.key !== key) {
      current?.abort()
      ready = { key, since: now, delay: baseDelayMs + (hashOf(key) % SPREAD_MS) }
      return
    }
    if (current || now < nextAttempt || now - ready.since < ready.delay) return
    // Set before the outcome is known, so a failed or cancelled observation uses up the pause too.
    // A start at 60,000 allows the next at 960,000.
    nextAttempt = now + PAUSE_MS
    // Only `deps.room` and `deps.report` can fail here. Nobody waits for the observation, so the error is ignored.
    observe(target, key).catch(() => {})
  }

  // Changes nothing and names the first obstacle in a fixed order. If the game ends during an
  // observation, the missing game is therefore reported rather than `cancelling`.
  function eligibility(): Pick<LanObservationSchedule, 'status'> & Partial<LanObservationSchedule> {
    if (isDisposed) return { status: 'inactive', reason: 'disposed' }
    const login = loginKey()
    if (!login) return { status: 'inactive', reason: 'no_session' }
    // Until a tick has seen the new login, `current` and `nextAttempt` still belong to the
    // previous one.
    if (login !== owner) return { status: 'not_observed', reason: 'awaiting_session_tick' }
    const room = deps.room()
    const context = {
      room_id: room.roomId,
      epoch: room.epoch,
      selected_game_count: deps.games().length,
      room_peer_count: playersIn(room).length,
    }
    const deferred = (reason: string) => ({ ...context, status: 'deferred', reason }) as const
    if (!deps.required()) return { ...context, status: 'not_required', reason: 'discovery_not_required' }
    if (!isReady(room)) return deferred('room_not_ready')
    if (context.selected_game_count === 0) return deferred('no_selected_game_processes')
    if (context.room_peer_count === 0) return deferred('no_room_peer')
    if (current) return { ...context, status: current.signal.aborted ? 'cancelling' : 'collecting' }
    // The time left is added to the wall clock: with 960,000 as the next attempt and 900,000 now,
    // the date lies 60,000 ms ahead.
    const pause = nextAttempt - clock.now()
    if (pause > 0) return { ...deferred('rate_limited'), next_attempt_at: iso(clock.wall() + pause) }
    return deferred('awaiting_stable_target_or_tick')
  }

  return {
    /** Starts or aborts observations. Must be called every few seconds. */
    tick() {
      try {
        if (!isDisposed) look()
      } catch {
        // The room can't be read while it changes. The next tick tries again.
      }
    },

    snapshot(): LanDiscoveryObservation[] {
      // Entries expire here as well, even if no observation has finished since.
      prune()
      return structuredClone(history.map(({ observation }) => observation))
    },

    diagnosticState(): LanObservationSchedule {
      const base = {
        schema_version: 1,
        captured_at: iso(),
        purpose: 'collection_eligibility_not_lobby_state',
      } as const
      try {
        return { ...base, ...eligibility() }
      } catch {
        return { ...base, status: 'unavailable', reason: 'context_unavailable' }
      }
    },

    dispose() {
      // Set before the abort, so that the observation that is ending neither enters the emptied
      // history nor gets reported. Later ticks do nothing.
      isDisposed = true
      current?.abort()
      history = []
      ready = null
    },
  }
}
