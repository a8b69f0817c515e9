import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { TeamSnapshotSync } from './snapshot-sync'
import { createTeamSoundRule } from './sound-rule'
import { previewTeamSound, queueTeamSounds, teamSoundPreviewing, teamSoundsEnabled } from './sounds'

/** Creates a snapshot. `teams` contains the team ids of the users 1, 2, 3 … */
const snapshot = (
  revision: number,
  teams: number[] = [],
  change?: RoomTeamsSnapshot['change'],
): RoomTeamsSnapshot => ({
  revision,
  teams: [],
  memberships: teams.map((team_id, index) => ({ user_id: index + 1, team_id, revision })),
  change,
})

describe('which snapshot holds', () => {
  let roomId: number | null
  let shown: RoomTeamsSnapshot | null
  let sync: TeamSnapshotSync
  const [fetch, create, select] = [1, 2, 3].map(() => vi.fn<() => Promise<RoomTeamsSnapshot>>())
  const [pending, error] = [vi.fn(), vi.fn()]

  beforeEach(() => {
    vi.useFakeTimers()
    vi.resetAllMocks()
    fetch!.mockResolvedValue(snapshot(1))
    roomId = 7
    const requests = { fetch: fetch!, create: create!, select: select! }
    sync = new TeamSnapshotSync({
      ...requests,
      context: () => roomId,
      snapshot: (next) => (shown = next),
      pending,
      error,
    })
  })
  afterEach(() => void vi.useRealTimers())

  const members = (id?: string) => () => sync.membersChanged(7, id)
  const teams = (id: string) => () => sync.acceptPush(7, snapshot(1), id)
  const others = (count: number) => Array.from({ length: count }, (_, index) => teams(`other ${index}`))
  test.each([
    ['a member push alone', [members('a')], 1],
    ['one without an id', [members()], 1],
    ['a pair', [members('a'), teams('a')], 0],
    ['a pair the other way round', [teams('a'), members('a')], 0],
    ["a member push with another's teams", [members('a'), members('b'), teams('a')], 1],
    ['a pair 31 pushes apart', [teams('a'), ...others(31), members('a')], 0],
    ['a pair too far apart to be remembered', [teams('a'), ...others(32), members('a')], 1],
    ["another room's push", [() => sync.membersChanged(8)], 0],
  ])('%s', async (_case, pushes, fetches) => {
    for (const push of pushes) push()
    await vi.advanceTimersByTimeAsync(600)
    expect(fetch).toHaveBeenCalledTimes(fetches)
  })

  test.each([
    [4, 'push'],
    [5, 'push'],
    [6, 'reply'],
  ])('a reply of revision %i, overtaken by a push of 5: the %s holds', async (revision, winner) => {
    const both = { reply: snapshot(revision), push: snapshot(5) }
    fetch!.mockResolvedValue(both.reply)
    const refreshed = sync.refresh()
    sync.acceptPush(7, both.push)
    await refreshed
    expect(shown).toBe(both[winner as 'push'])
  })

  test('the teams of an older member push count only when they are newer', () => {
    const present = snapshot(5)
    sync.membersChanged(7, 'old')
    sync.membersChanged(7, 'new')
    sync.acceptPush(7, present, 'new')
    sync.acceptPush(7, snapshot(5), 'old')
    expect(shown).toBe(present)
    sync.acceptPush(7, snapshot(6), 'old')
    expect(shown?.revision).toBe(6)
  })

  test('what was asked for another room is dropped', async () => {
    select!.mockRejectedValue(new Error('no'))
    const asked = [sync.refresh(), sync.change(1, 5)]
    roomId = 8
    sync.reset()
    await Promise.all(asked)
    expect([shown, error.mock.calls]).toEqual([null, []])
  })

  test.each([
    [true, 1],
    [false, 4],
  ])('with the socket ready: %s, a minute brings %i polls', async (isReady, polls) => {
    sync.accept(7, snapshot(1))
    sync.start(() => isReady)
    await vi.advanceTimersByTimeAsync(60_000)
    sync.dispose()
    await vi.advanceTimersByTimeAsync(120_000)
    expect(fetch).toHaveBeenCalledTimes(polls)
  })

  test('an unanswered change locks the teams of its own room only', async () => {
    let giveUp!: (why: Error) => void
    select!.mockReturnValueOnce(new Promise((_resolve, reject) => (giveUp = reject)))
    const left = sync.change(1, 5)
    roomId = 8
    sync.reset()
    select!.mockResolvedValueOnce(snapshot(2))
    await sync.change(1, 6)
    giveUp(new Error('no answer'))
    await left
    expect([shown?.revision, pending.mock.calls.flat(), error.mock.calls]).toEqual([
      2,
      [true, false, true, false],
      [],
    ])
  })

  test('one change at a time; team 0 is chosen like any other, and none makes a new one', async () => {
    select!.mockResolvedValue(snapshot(2))
    create!.mockRejectedValue('full')
    await Promise.all([sync.change(1, 0), sync.change(1, 5)])
    await sync.change(1)
    expect([select!.mock.calls, create!.mock.calls]).toEqual([[[7, 1, 0]], [[7, 1]]])
    expect([shown?.revision, pending.mock.calls.flat(), error.mock.calls]).toEqual([
      2,
      [true, false, true, false],
      [['full']],
    ])
  })
})

describe('team sounds', () => {
  const movedBy = (actor_id: number) => ({ member_id: 1, from_team_id: 0, to_team_id: 5, actor_id })
  test.each([
    [
      'moved by the host, told by push and reply',
      [snapshot(1, [0]), snapshot(2, [5], movedBy(2)), snapshot(2, [5], movedBy(2))],
      ['moved'],
    ],
    ['moved by themselves', [snapshot(1, [0, 5]), snapshot(2, [5, 5], movedBy(1))], []],
    [
      'a move from before the first snapshot',
      [snapshot(2, [5], movedBy(2)), snapshot(2, [5], movedBy(2))],
      [],
    ],
    ['one teammate for another', [snapshot(1, [5, 5, 0]), snapshot(2, [5, 0, 5])], ['left', 'joined']],
    ['comings and goings without a team', [snapshot(1, [0, 0, 5]), snapshot(2, [0, 5, 0])], []],
    ['another room', [snapshot(1, [5, 5]), null, snapshot(2, [5])], []],
  ])('%s', (_case, snapshots, sounds) => {
    const rule = createTeamSoundRule()
    expect(snapshots.flatMap((next) => rule(next, 1))).toEqual(sounds)
  })

  test('they play in turn, past a broken one, and not during a preview or when switched off', async () => {
    const played: HTMLMediaElement[] = []
    const names = () => played.map(({ src }) => /(\w+)\.wav/.exec(src)![1])
    vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async function (this: HTMLMediaElement) {
      if (played.push(this) > 1) return
      this.dispatchEvent(new Event('error'))
      throw new Error('broken')
    })
    queueTeamSounds(['moved', 'left', 'joined'])
    await new Promise((resolve) => setTimeout(resolve))
    expect(names()).toEqual(['team_moved', 'team_member_left'])

    played.length = 1
    previewTeamSound()
    queueTeamSounds(['left'])
    expect(teamSoundPreviewing.value).toBe(true)
    played.at(-1)!.dispatchEvent(new Event('ended'))
    teamSoundsEnabled.value = false
    queueTeamSounds(['left'])
    expect([names().slice(1), teamSoundPreviewing.value]).toEqual([['team_member_joined'], false])
    expect(localStorage.getItem('vostrala.room.teamSounds')).toBe('0')
  })
})
