/*
 * Drives the model of a room's page through its own methods and checks what the user would see and
 * what reaches the server and the machine. `stage.open` shows a room while its entry is still
 * running, `stage.enter` also reports the network as online, and `stage.tell` and `pass` move the
 * state and the time on. Tests about order hold back one answer with `holdNext`; others assign
 * `stage.model.room` to play a change of the room. Another path mounts another model, so
 * `stage.model` must be read again after each navigation.
 */
import type { NetQualityRow } from '@vostrala/api/records/net'
import { describe, expect, test, vi } from 'vitest'
import type { OverlayPeer, OverlayState } from '../../../bridge'
import { api } from '../../core/api'
import { acceptPushedQuality, clearActiveRoom, setActiveRoom } from '../../seat'
import { sendRoomNetSample } from '../../seat/net-sample'
import { roomSocial, voice } from './neighbours.fixture'
import {
  holdNext,
  hostedRoom,
  match,
  ME,
  member,
  pass,
  refusal,
  seatedRoom,
  useRoomStage,
} from './room.fixture'

// Vitest hoists these mocks above the imports. The page therefore reads the same `voice` and
// `roomSocial` objects that the tests change.
vi.mock('../../voice', () => import('./neighbours.fixture'))
vi.mock('../../chat', () => import('./neighbours.fixture'))

const stage = useRoomStage()

describe("the host's settings", () => {
  test('the lock waits for the entry, changes once at a time, and says in its own words when it fails', async () => {
    const lock = vi.spyOn(api, 'lockRoom').mockResolvedValue()
    await stage.open(hostedRoom())
    await stage.model.toggleLock()
    // Without an online report the entry still counts as busy, so `toggleLock` returns before it
    // sends anything.
    expect(lock).not.toHaveBeenCalled()

    await stage.tell()
    const locking = holdNext<void>(lock)
    void stage.model.toggleLock()
    // The first call sets the saving flag before its first await, so this second call in the same
    // tick is dropped. Otherwise the server would be asked twice.
    void stage.model.toggleLock()
    expect(stage.model.lockTarget).toBe(true)
    locking.resolve()
    await pass()
    expect(lock.mock.calls).toEqual([[7, true]])
    expect(stage.model).toMatchObject({ lockTarget: null, room: { locked: true } })

    // The room is locked by now, so this toggle asks to unlock, and the message has to name
    // unlocking. A bare `TypeError` carries no text for the user, so the fallback text is
    // expected.
    lock.mockRejectedValueOnce(new TypeError('Failed to fetch'))
    await stage.model.toggleLock()
    expect(stage.toast()).toBe('解锁车门失败，请重试')
  })

  test('a notice that could not be saved stays in its editor; a late one does not reach the next room', async () => {
    // Only the first save is refused. The refusal's own message must appear instead of the general
    // text '保存失败'.
    const save = vi.spyOn(api, 'setRoomNotice').mockRejectedValueOnce(refusal(400, '太长了'))
    await stage.enter(hostedRoom({ notice: '旧的' }))
    stage.model.startEditNotice()
    stage.model.noticeDraft += '，新的'
    await stage.model.saveNotice()
    expect(stage.model).toMatchObject({
      editingNotice: true,
      noticeDraft: '旧的，新的',
      noticeError: '太长了',
    })

    const saving = holdNext<string>(save)
    void stage.model.saveNotice()
    // Leaving room 7 aborts its page while the save is pending. Room 8 has no notice, hence no
    // seat, and a leaked answer would show up as a change of `hasSeat`.
    await stage.open(seatedRoom({ id: 8, notice: undefined }))
    saving.resolve('旧的，新的')
    await pass()
    expect(stage.model).toMatchObject({ editingNotice: false, savingNotice: false, hasSeat: false })
  })

  test("tags are the server's afterwards", async () => {
    // The answer differs from the draft, which stays ['旧'], so the last check can pass only if the
    // page shows what the server returned.
    vi.spyOn(api, 'setRoomTags').mockResolvedValue(['生存'])
    await stage.enter(hostedRoom({ tags: ['旧'] }))
    stage.model.startEditTags()
    expect(stage.model).toMatchObject({ editingTags: true, tagDraft: ['旧'] })
    await stage.model.saveTags()
    expect(stage.model).toMatchObject({ editingTags: false, room: { tags: ['生存'] } })
  })

  test('a stream is saved trimmed, shown after the reload, and opened by default', async () => {
    const link = { id: 1, title: '解说', url: 'https://live.test/1' }
    const create = vi.spyOn(api, 'createRoomStreamLink').mockResolvedValue(link)
    await stage.enter(hostedRoom({ event_id: 4, stream_url: 'https://old.test' }))
    // The link is put on the server only after the entry. The page can know it only through the
    // reload that follows the save.
    stage.server.rooms.set(7, hostedRoom({ event_id: 4, stream_links: [link] }))
    stage.model.startEditStream()
    Object.assign(stage.model, { streamTitleDraft: ' 解说 ', streamDraft: ` ${link.url} ` })
    await stage.model.saveStream()
    // No link is chosen here. The saved link must win over the room's older `stream_url`.
    await stage.model.openStream()
    expect(create).toHaveBeenCalledWith(7, '解说', link.url)
    expect(stage.model.editingStream).toBe(false)
    expect(stage.machine.app.openExternal).toHaveBeenCalledWith(link.url)
  })
})

describe('matches', () => {
  // Match 1 is live but bound to room 9, and match 2 is the user's own and bound to this room.
  // Each preference of the picker thus points at a different entry.
  const listed = [match(1, { status: 'live', bound_room_id: 9 }), match(2, { mine: true, bound_room_id: 7 })]
  const matchRoom = (current = match(1)) => hostedRoom({ event_id: 4, current_match: current })

  // A current match that is not finished is kept even though the list lacks it: match 3 gives '3'.
  // Once it is finished, the user's own match 2 goes before match 1, which is first and live.
  // Without an own match the first one is taken, and an empty list gives an empty draft.
  test.each([
    ['the running one', match(3), listed, '3'],
    ["the user's own after a finished one", match(3, { status: 'finished' }), listed, '2'],
    ['the first', match(3, { status: 'finished' }), [match(5), match(6)], '5'],
    ['none', match(3, { status: 'finished' }), [], ''],
  ])('the picker starts at %s', async (_case, current, matches, draft) => {
    vi.spyOn(api, 'listRoomMatches').mockResolvedValue(matches)
    await stage.enter(matchRoom(current))
    await stage.model.startEditMatch()
    expect(stage.model).toMatchObject({ editingMatch: true, matchDraft: draft })
  })

  test('the choices say whose a match is and where it is played', async () => {
    vi.spyOn(api, 'listRoomMatches').mockResolvedValue(listed)
    await stage.enter(matchRoom())
    await stage.model.startEditMatch()
    // Match 1 is bound to room 9 and gets the remark about another room; match 2 is bound to room
    // 7 and gets none. The empty `away_name` of the test data reads as '待定'.
    expect(stage.model.matchDraftOptions.map(({ label }) => label)).toEqual([
      '不关联场次',
      '第1轮 · 红 vs 待定（进行中）（在其他房间）',
      '★ 第2轮 · 红 vs 待定',
    ])
  })

  test('the offer to record outlasts slow and failed reloads, but not its match', async () => {
    stage.server.media.mockResolvedValue({ available: true, match_id: 1 })
    await stage.enter(matchRoom())
    // The next periodic reload gets no answer yet. An offer that is already shown must survive the
    // wait.
    const late = holdNext(stage.server.media)
    await pass(20_000)
    expect(stage.model.mediaMatchId).toBe(1)
    stage.server.media.mockRejectedValue(refusal(503))
    await pass(20_000)
    expect(stage.model.mediaMatchId).toBe(1)

    // Another match clears the offer and starts a newer question. The held answer for match 1
    // belongs to an older question, so it must not bring the offer back.
    stage.model.room = matchRoom(match(2))
    await pass()
    late.resolve({ available: true, match_id: 1 })
    await pass()
    expect(stage.model.mediaMatchId).toBeNull()
  })

  test('without the permission to record the screen, the settings open instead of the picker', async () => {
    await stage.enter(matchRoom())
    // Only the first check says 'required'; the request for permission then gives 'required' by
    // default, which leads to the settings. The second attempt finds 'granted', clears the error
    // and opens the picker.
    stage.machine.voiceWidget.screenPermission.mockResolvedValueOnce('required')
    await stage.model.openCapturePicker()
    expect(stage.model).toMatchObject({
      capturePickerOpen: false,
      captureError: expect.stringContaining('屏幕录制权限'),
    })
    expect(stage.machine.voiceWidget.openScreenSettings).toHaveBeenCalled()
    await stage.model.openCapturePicker()
    expect(stage.model).toMatchObject({ capturePickerOpen: true, captureError: '' })
  })
})

describe('the network', () => {
  // The states are laid over an online one, so the third row shows that a recovering error
  // outranks the online phase. `rung` counts from 0 and the label from 1: rung 1 reads '第 2 种'.
  test.each<[Partial<OverlayState>, string]>([
    [{}, '房间网络已建立'],
    [{ phase: 'degraded' }, '房间网络已建立（中继）'],
    [{ errorClass: 'status_recovering' }, '连接状态异常，正在恢复'],
    [{ phase: 'connecting', rung: 1 }, '正在连接（第 2 种方式）'],
    [{ phase: 'off' }, '正在重新连接'],
  ])('%o reads %s', async (state, label) => {
    await stage.enter(seatedRoom())
    await stage.tell(state)
    expect(stage.model.phaseLabel).toBe(label)
  })

  test.each([
    [false, 1, '房主已为全员开启增强连接，正在重新连接房间网络'],
    [true, 0, undefined],
  ])("the host's relay for all, with one's own at %s, takes %i new leases", async (own, count, toast) => {
    await stage.enter(seatedRoom())
    await stage.model.setRoomForceRelay(7, own)
    // Leases taken by the entry or by the user's own setting must not count. What remains is the
    // effect of the host's change: a member who already relays has no reason to reconnect.
    stage.network.server.lease.mockClear()
    stage.model.room = seatedRoom({ force_relay: true })
    await pass()
    expect(stage.network.server.lease).toHaveBeenCalledTimes(count)
    expect(stage.toast()).toBe(toast)
  })

  test('the sample is of the members alone, and ends with the page', async () => {
    const peer = (
      virtualIp: string | undefined,
      latencyMs: number | null,
      lossPct: number | null,
      link = 'p2p',
    ) => ({ virtualIp, latencyMs, lossPct, link }) as OverlayPeer
    // Sends a sample at once and returns the body of the last report, so that the test need not
    // wait for the regular sending.
    const reported = async () => {
      await sendRoomNetSample()
      return stage.network.server.report.mock.lastCall?.[1]
    }
    // User 1 is the user and is left out of the sample. Member 5 has no address and must not be
    // paired with the peer that has none either.
    await stage.open(
      seatedRoom({
        members: [1, 2, 3, 4].map((id) => member(id)).concat(member(5, { virtual_ip: undefined })),
      }),
    )
    await stage.tell({
      peers: [
        peer(undefined, 900, 50, 'relay'),
        peer('10.0.0.2', 40, 2.4),
        peer('10.0.0.3', 61, null),
        peer('10.0.0.4', null, null),
      ],
    })
    // Null values are dropped, not counted as 0: (40 + 61) / 2 = 50.5 rounds to 51, and the
    // greatest loss, 2.4, rounds to 2. If the peer without an address were counted, the link would
    // be 'relay' and the loss 50.
    expect(await reported()).toMatchObject({ sample: { latency_ms: 51, loss_pct: 2, link_mode: 'p2p' } })

    await stage.go('/lobby')
    stage.server.get.mockClear()
    // A minute would hold three sampling periods of 20 s, so a timer that outlived the page would
    // load the room again.
    await pass(60_000)
    expect(await reported()).toMatchObject({ sample: { latency_ms: null, link_mode: '' } })
    expect(stage.server.get).not.toHaveBeenCalled()
  })

  test('the host is the anchor, again when the room becomes active and not for the host themselves', async () => {
    const anchors = stage.machine.overlay.setQualityAnchor
    await stage.enter(seatedRoom())
    clearActiveRoom()
    await pass()
    // The calls of the entry are forgotten here. The two that remain come from the room becoming
    // active again and from the user becoming host, for whom the anchor is null.
    anchors.mockClear()
    setActiveRoom(seatedRoom())
    await pass()
    stage.model.room = hostedRoom()
    await pass()
    expect(anchors.mock.calls).toEqual([
      ['7', '10.0.0.2'],
      ['7', null],
    ])
  })
})

describe('members', () => {
  // A cause is shown only if it has a text, and a host's cause not when the target is the host.
  // 'constructor' is a name that plain objects inherit, so a careless table lookup would find
  // something for it.
  test.each<[Partial<NetQualityRow>, string | undefined]>([
    [{ grade: 1, cause: 'self' }, '自身网络'],
    [{ grade: 2, cause: 'host', target: 'node' }, '房主网络'],
    [{ grade: 2, cause: 'host', target: 'host' }, undefined],
    [{ grade: 3, cause: 'path' }, undefined],
    [{ grade: 1, cause: 'constructor' }, undefined],
  ])('the cause of %o is %s', async (row, text) => {
    await stage.enter(seatedRoom())
    acceptPushedQuality({ type: 'push.room.netq', room_id: 7, quality: { rows: [{ user_id: 2, ...row }] } })
    expect(stage.model.memberCause(member(2))?.text).toBe(text)
  })

  // Voice in room 8 says nothing about room 7: in the first row an open microphone still gives no
  // mark. The user's own row is marked 'muted' even outside voice, while another member in the
  // same position gets no mark.
  test.each([
    // the voice session's room, the member, their microphone there, muted by the host, expected mark and label
    [8, 2, true, false, null, '已闭麦'],
    [8, ME, true, true, 'muted-away', '未在语音中，已被房主闭麦'],
    [7, ME, undefined, false, 'muted', '已闭麦'],
    [7, 2, true, false, 'on', '已开麦'],
    [7, 2, true, true, 'muted', '被房主闭麦'],
    [7, 2, undefined, true, 'muted-away', '未在语音中，已被房主闭麦'],
    [7, 2, undefined, false, null, '已闭麦'],
  ])('voice in %i, member %i, microphone %s, muted %s', async (roomId, id, mic, muted, mark, label) => {
    await stage.enter(seatedRoom())
    // An undefined microphone stands for a member who is not in the voice session at all, which
    // differs from one whose microphone is off.
    Object.assign(voice, { roomId, participants: mic === undefined ? [] : [{ user_id: id, mic }] })
    const shown = member(id, { voice_muted: muted })
    expect([stage.model.memberVoice(shown), stage.model.memberVoiceLabel(shown)]).toEqual([mark, label])
  })

  test('a copied address is marked for 2 s from the last copy, a failed copy not at all', async () => {
    await stage.enter(seatedRoom())
    await stage.model.copyMemberIp(member(2))
    await pass(1500)
    await stage.model.copyMemberIp(member(3))
    // The first copy's 2 s would have ended 500 ms after the second copy. The mark still being
    // there at 1999 ms shows that the second copy restarted the time.
    await pass(1999)
    expect(stage.model.copiedIp).toBe(3)
    await pass(1)
    stage.machine.app.copyText.mockRejectedValueOnce(new Error('剪贴板忙'))
    await stage.model.copyMemberIp(member(2))
    expect([stage.model.copiedIp, stage.toast()]).toEqual([null, '剪贴板忙'])
  })

  test("chat's failures are told with a way to try again", async () => {
    const refresh = vi.spyOn(roomSocial, 'refresh')
    await stage.enter(seatedRoom())
    roomSocial.error = '语音管理失败'
    await pass()
    expect(stage.toast()).toBe('语音管理失败')
    stage.model.notice.runAction(stage.model.notice.current.value!.id)
    expect(refresh).toHaveBeenCalled()
  })
})

describe('the game', () => {
  const picked = (steamAvailable: boolean) => ({ state: 'ready', via: 'path', steamAvailable }) as const

  // The first start always fails with 'needs-pick' and opens the prompt. A pick that ends in
  // 'ready' starts the game again, which makes two; a pick that still needs one leaves it at one.
  test.each([
    [picked(false), 2],
    [{ state: 'needs-pick' } as const, 1],
  ])('a pick from the prompt that gives %o makes %i starts in all', async (answer, starts) => {
    const { launch, pick } = stage.machine.games
    await stage.enter(seatedRoom())
    await stage.model.startGame()
    expect(stage.model.launchPrompt?.title).toBe('选一下《blocks》的启动程序')
    pick.mockResolvedValueOnce(answer)
    await stage.model.launchPrompt?.primary?.run()
    expect(launch).toHaveBeenCalledTimes(starts)
  })

  // The Steam item appears only if the probe reports Steam as available. Closing the menu gives
  // null and keeps the probed program. No choice starts the game; it only changes how a later
  // start would go.
  test.each([
    [false, 'repick', ['重新选择游戏程序…'], { state: 'needs-pick' }],
    [true, 'steam', ['重新选择游戏程序…', '改用 Steam 启动'], { via: 'steam' }],
    [true, null, ['重新选择游戏程序…', '改用 Steam 启动'], { via: 'path' }],
  ])('the menu with Steam %s, choosing %s', async (steam, choice, labels, launchable) => {
    const { app, games } = stage.machine
    games.probe.mockResolvedValue(picked(steam))
    app.popupMenu.mockResolvedValue(choice)
    await stage.enter(seatedRoom())
    await stage.model.openLaunchOptions()
    expect(app.popupMenu.mock.lastCall?.[0].map(({ label }) => label)).toEqual(labels)
    expect(stage.model.launchable).toMatchObject(launchable)
    expect(games.launch).not.toHaveBeenCalled()
  })
})
