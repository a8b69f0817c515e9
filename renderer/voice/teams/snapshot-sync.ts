import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import { useLatest } from '../../core/data'
import { isLeavingActiveRoom } from '../../seat'

const PAIRED_PUSH_MS = 600
const POLL_MS = 15_000
const FRESH_MS = 60_000
const REMEMBERED_PUSHES = 32

interface TeamSyncOptions {
  /** Returns the room that the user is in, or null. */
  context(): number | null
  fetch(roomId: number): Promise<RoomTeamsSnapshot>
  create(roomId: number, userId: number): Promise<RoomTeamsSnapshot>
  select(roomId: number, userId: number, teamId: number): Promise<RoomTeamsSnapshot>
  snapshot(snapshot: RoomTeamsSnapshot | null): void
  pending(isPending: boolean): void
  error(error: unknown): void
}

/** A change of the room's members causes two pushes: one with the members, one with the teams. */
interface PushPair {
  /** The position of the member push in the order of arrival. 0 until it has arrived. */
  memberOrder: number
  teamsReceived: boolean
}

/** Decides which snapshot of the teams is valid. Replies, teams pushes and member pushes arrive in any order. */
export class TeamSnapshotSync {
  private roomId: number | null = null
  private snapshot: RoomTeamsSnapshot | null = null
  private busy = false
  private readonly changes = useLatest()
  /** Increased by every teams push. A reply to an earlier request may be older than the push, and must not undo it. */
  private pushGeneration = 0
  private lastSnapshotAt = 0
  private readonly recentPushes = new Map<string, PushPair>()
  private latestMemberOrder = 0
  private expectedPushId: string | undefined
  private pushTimer: ReturnType<typeof setTimeout> | undefined
  private timer: ReturnType<typeof setInterval> | undefined

  constructor(private readonly options: TeamSyncOptions) {}

  reset() {
    this.roomId = this.options.context()
    this.snapshot = null
    this.pushGeneration += 1
    this.lastSnapshotAt = 0
    this.recentPushes.clear()
    this.latestMemberOrder = 0
    this.stopAwaiting()
    this.changes.end()
    this.setBusy(false)
    this.options.snapshot(null)
  }

  accept(roomId: number, snapshot: RoomTeamsSnapshot) {
    if (!this.enter(roomId) || snapshot.revision < this.revision) return
    this.snapshot = snapshot
    this.lastSnapshotAt = Date.now()
    this.options.snapshot(snapshot)
  }

  membersChanged(roomId: number, pushId?: string) {
    if (!this.enter(roomId)) return
    const pair = pushId ? this.pair(pushId) : undefined
    if (pair?.memberOrder) return
    this.stopAwaiting()
    this.latestMemberOrder += 1
    if (!pair) return this.refreshQuietly()
    pair.memberOrder = this.latestMemberOrder
    if (pair.teamsReceived) return
    this.expectedPushId = pushId
    this.pushTimer = setTimeout(() => {
      this.stopAwaiting()
      if (roomId === this.options.context()) this.refreshQuietly()
    }, PAIRED_PUSH_MS)
  }

  acceptPush(roomId: number, snapshot: RoomTeamsSnapshot, pushId?: string) {
    if (!this.enter(roomId)) return
    if (pushId) {
      const pair = this.pair(pushId)
      pair.teamsReceived = true
      if (pushId === this.expectedPushId) this.stopAwaiting()
      const isOvertaken = pair.memberOrder > 0 && pair.memberOrder < this.latestMemberOrder
      if (isOvertaken && snapshot.revision <= this.revision) return
    }
    if (snapshot.revision >= this.revision) this.pushGeneration += 1
    this.accept(roomId, snapshot)
  }

  async refresh() {
    const roomId = this.options.context()
    if (roomId === null || isLeavingActiveRoom() || !this.enter(roomId)) return
    const { pushGeneration, expectedPushId } = this
    const reply = await this.options.fetch(roomId)
    if (!this.enter(roomId)) return
    if (this.expectedPushId === expectedPushId) this.stopAwaiting()
    if (this.pushGeneration === pushGeneration || reply.revision > this.revision) this.accept(roomId, reply)
  }

  /** A failure is ignored: the next timer, push or reconnection requests the teams again. */
  refreshQuietly() {
    this.refresh().catch(() => {})
  }

  /** Moves a user to a team. Without `teamId`, a new team is created for the user. */
  async change(userId: number, teamId?: number | null) {
    const { options } = this
    const roomId = options.context()
    if (roomId === null || !this.enter(roomId) || this.busy) return
    const run = this.changes.begin()
    this.setBusy(true)
    try {
      const reply = teamId == null ? options.create(roomId, userId) : options.select(roomId, userId, teamId)
      this.accept(roomId, await reply)
    } catch (error) {
      if (run.aborted) return
      options.error(error)
      // The user may have chosen from an outdated list, so the teams are loaded again.
      this.refreshQuietly()
    } finally {
      if (!run.aborted) this.setBusy(false)
    }
  }

  start(isSocketReady: () => boolean) {
    this.timer ??= setInterval(() => {
      if (!isSocketReady() || Date.now() - this.lastSnapshotAt >= FRESH_MS) this.refreshQuietly()
    }, POLL_MS)
  }

  dispose() {
    clearInterval(this.timer)
    this.timer = undefined
    this.stopAwaiting()
  }

  private setBusy(busy: boolean) {
    if (busy !== this.busy) this.options.pending((this.busy = busy))
  }

  private get revision(): number {
    return this.snapshot?.revision ?? -Infinity
  }

  /** Returns whether this is the current room. If it is new, the data of the previous room is dropped first. */
  private enter(roomId: number): boolean {
    if (roomId !== this.options.context()) return false
    if (roomId !== this.roomId) this.reset()
    return true
  }

  private pair(pushId: string): PushPair {
    const pair = this.recentPushes.get(pushId) ?? { memberOrder: 0, teamsReceived: false }
    this.recentPushes.set(pushId, pair)
    if (this.recentPushes.size > REMEMBERED_PUSHES)
      this.recentPushes.delete(this.recentPushes.keys().next().value!)
    return pair
  }

  private stopAwaiting() {
    clearTimeout(this.pushTimer)
    this.expectedPushId = undefined
  }
}
