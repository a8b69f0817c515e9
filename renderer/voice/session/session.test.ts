// oxfmt-ignore
import { hold, settle, token, world } from './voice.fixture'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { resetAccountData, useAccount } from '../../core/data'
import { cachedRef } from '../../core/resources'
import { patchRoomDetail, whileExiting } from '../../seat'
import { gateMode, micOnJoin, micWasOn, outputDevice, outputVolume } from '../preferences/settings'
import { wasRoomVoiced } from '../preferences/voiced-rooms'
import { useRoomTeams } from '../teams/store'
import { captures, mixes, outside, rooms } from './media-client.fixture'
import { useVoice } from './store'

afterEach(() => void vi.useRealTimers())

const { server, sent, enter, room, moveTo, pushTeams } = world
const shown = () => ({
  status: useVoice().status,
  roomId: useVoice().roomId,
  notice: useVoice().notice?.text,
})
const stateOf = (user_id: number, part = {}) => ({
  user_id,
  mic: true,
  deaf: false,
  channel_id: 0,
  channel_revision: 1,
  ...part,
})

describe('following the active room', () => {
  test('the old room is left before the next is joined', async () => {
    await enter(7)
    expect(shown()).toEqual({ status: 'connected', roomId: 7 })
    expect(outside.connect).toHaveBeenCalledExactlyOnceWith(
      'wss://media.test',
      'token',
      expect.not.objectContaining({ rtcConfig: expect.anything() }),
    )
    expect(sent.at(-1)).toEqual({
      room_id: 7,
      channel_id: 0,
      channel_revision: 1,
      mic: false,
      deaf: false,
      mic_claim: '',
    })
    expect(wasRoomVoiced(7)).toBe(true)

    await useVoice().join(7)
    await useVoice().join(9)
    sent.length = 0
    const ice_servers = [{ urls: 'turn:relay.test' }]
    server.getVoiceToken.mockResolvedValueOnce(token({ ice_servers }))
    await enter(8)
    expect(sent[0]).toEqual({ room_id: 7, channel_id: 0, channel_revision: 1, left: true })
    expect(rooms.map(({ isClosed }) => isClosed)).toEqual([true, false])
    expect(outside.connect.mock.lastCall![2]).toMatchObject({ rtcConfig: { iceServers: ice_servers } })
    expect(shown()).toEqual({ status: 'connected', roomId: 8 })
  })

  test('a room that is cleared and set again in one step is joined again', async () => {
    await enter()
    useAccount().currentActiveRoom = null
    await enter()
    expect(shown()).toEqual({ status: 'connected', roomId: 7 })
  })

  test.each(['token', 'connection'])(
    'leaving while the %s is awaited leaves nothing behind',
    async (step) => {
      const held = step === 'token' ? hold(server.getVoiceToken) : hold(outside.connect)
      await enter()
      expect(shown().status).toBe('connecting')
      await enter(null)
      await held.resolve(token() as never)
      expect(shown()).toEqual({ status: 'idle', roomId: null })
      expect([...rooms, ...mixes].filter(({ isClosed }) => !isClosed)).toEqual([])
    },
  )

  test('a failed connect is told as that, can be tried again, and is forgotten with the room', async () => {
    outside.connect.mockRejectedValue(new Error('could not establish signal connection'))
    await enter()
    expect(shown()).toEqual({ status: 'error', roomId: null, notice: '无法连接语音服务，请稍后重试' })
    await useVoice().join(7)
    expect(outside.connect).toHaveBeenCalledTimes(2)
    await enter(null)
    expect(shown().status).toBe('idle')
  })

  test.each([
    ['never', true, true, false],
    ['always', false, true, true],
    ['always', false, false, false],
    ['remember', true, true, true],
    ['remember', false, true, false],
  ] as const)('on join "%s", last on: %s, allowed: %s', async (choice, wasOn, can_publish, isOn) => {
    micOnJoin.value = choice
    micWasOn.value = wasOn
    server.getVoiceToken.mockResolvedValueOnce(token({ can_publish }))
    await enter()
    expect(useVoice().micEnabled).toBe(isOn)
    expect(shown().notice).toBe(can_publish ? undefined : '房主已将你静音')
  })

  test('push-to-talk keeps an open microphone for the next room, but not for the next account', async () => {
    gateMode.value = 'push-to-talk'
    await enter(7)
    await useVoice().toggleMic(true)
    await enter(8)
    expect(useVoice().micEnabled).toBe(true)
    resetAccountData()
    expect(captures.map(({ mediaStreamTrack }) => mediaStreamTrack.readyState)).toEqual(['ended', 'ended'])
    await enter(8)
    expect(useVoice().micEnabled).toBe(false)
  })
})

describe('teams', () => {
  test.each(['mic', 'deaf'] as const)('another team is joined with %s as it was', async (which) => {
    await enter()
    const voice = useVoice()
    await (which === 'mic' ? voice.toggleMic(true) : voice.setDeaf(true))
    const connection = hold(outside.connect)
    await pushTeams(moveTo(5))
    expect([voice.switchingTeams, voice.channelName]).toEqual([true, '1 队'])
    await connection.resolve()
    expect(voice.switchingTeams).toBe(false)
    expect(sent.at(-1)).toMatchObject({
      channel_id: 5,
      channel_revision: 2,
      mic: false,
      deaf: false,
      [which]: true,
    })
  })

  test('a new revision of the same team is announced without a new join', async () => {
    await enter()
    sent.length = 0
    await pushTeams(moveTo(0))
    expect(sent).toMatchObject([{ channel_id: 0, channel_revision: 2 }])
    expect(rooms).toHaveLength(1)
  })

  test('a microphone that stayed off after a retry is not opened by the next team switch', async () => {
    await enter()
    await useVoice().toggleMic(true)
    room().emit('Disconnected')
    await settle()
    await useVoice().join(7)
    await pushTeams(moveTo(5))
    expect([shown().status, useVoice().micEnabled]).toEqual(['connected', false])
  })

  test("states count only in their member's present channel", async () => {
    await enter()
    const voice = useVoice()
    const known = () => voice.participants.map(({ user_id }) => user_id)
    voice.applyState({ room_id: 7, ...stateOf(2, { channel_id: 5 }) })
    voice.applyState({ room_id: 8, ...stateOf(2) })
    expect(known()).toEqual([])
    for (const userId of [2, 3, 1, 2]) voice.applyState({ room_id: 7, ...stateOf(userId) })
    expect(known()).toEqual([3, 1, 2])
    await pushTeams(moveTo(0))
    expect(known()).toEqual([2])
    voice.applyState({ room_id: 7, ...stateOf(2, { left: true }) })
    expect(known()).toEqual([])
  })
})

describe('a connection in trouble', () => {
  const lost = { status: 'error', roomId: null, notice: '语音连接已断开，请重新加入' }

  test('a reconnection and a returning socket each announce the state once', async () => {
    await enter()
    sent.length = 0
    room().emit('ConnectionStateChanged', 'reconnecting')
    expect(shown().status).toBe('reconnecting')
    room().emit('ConnectionStateChanged', 'connected')
    expect([shown().status, sent.length]).toEqual(['connected', 1])

    world.socketReady.value = false
    await useVoice().toggleMic(true)
    expect(sent).toHaveLength(1)
    // A new snapshot of the teams would announce the state a second time, so loading it fails here.
    server.listRoomTeams.mockRejectedValue(new Error('down'))
    world.socketReady.value = true
    await settle()
    expect(sent.slice(1)).toMatchObject([{ mic: true, takeover: true }])
  })

  test('a returning socket brings what was missed, except what a newer push or another break has overtaken', async () => {
    await enter()
    const voice = useVoice()
    async function breakLine() {
      const answer = hold(server.getVoiceToken)
      for (const isReady of [false, true]) {
        world.socketReady.value = isReady
        await settle()
      }
      return answer
    }
    const [early, late] = [await breakLine(), await breakLine()]
    voice.applyState({ room_id: 7, ...stateOf(3, { mic: false }) })
    await late.resolve(token({ can_publish: false, participants: [stateOf(2), stateOf(3)] }))
    await early.resolve(token())
    const participants = [stateOf(2), stateOf(3, { mic: false })]
    expect(voice).toMatchObject({ canPublish: false, participants })

    const last = await breakLine()
    voice.applyPermission({ room_id: 7, can_publish: true })
    await last.resolve(token({ can_publish: false }))
    expect(voice).toMatchObject({ canPublish: true, participants: [] })
    expect(server.getVoiceToken).toHaveBeenCalledTimes(4)
  })

  test.each([
    ['without a reason', () => {}, lost],
    ['because the team has changed', () => moveTo(5), { status: 'connected', roomId: 7 }],
  ])('ended %s', async (_case, cause, outcome) => {
    await enter()
    cause()
    room().emit('Disconnected')
    expect(shown().status).toBe('reconnecting')
    await settle()
    expect(shown()).toEqual(outcome)
  })

  test.each([
    ['fails', lost],
    ['succeeds', { status: 'connected', roomId: 7 }],
  ])('ended while a team change is pending that then %s', async (how, outcome) => {
    await enter()
    const change = hold(server.setRoomMemberTeam)
    void useRoomTeams().change(1, 5)
    room().emit('Disconnected')
    await settle()
    expect(shown().status).toBe('reconnecting')
    await (how === 'fails' ? change.reject(new Error('队伍已经解散')) : change.resolve(moveTo(5)))
    expect(shown()).toEqual(outcome)
  })

  test('ended because the user leaves the room: nothing is asked or said unless they stay after all', async () => {
    await enter()
    server.listRoomTeams.mockClear()
    let refused = () => {}
    void whileExiting(() => new Promise<void>((resolve) => (refused = resolve)))
    room().emit('Disconnected')
    await settle()
    expect([shown(), server.listRoomTeams.mock.calls]).toEqual([{ status: 'reconnecting', roomId: null }, []])
    refused()
    await settle()
    expect(shown()).toEqual(lost)
  })

  test.each([
    ['first connection', 30_000, () => void hold(outside.connect)],
    ['reconnection', 60_000, () => void hold(server.getVoiceToken).resolve(token())],
  ])('a silent media server ends a %s, and the user can try again', async (step, limit, prepare) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
    prepare()
    await enter()
    if (step === 'reconnection') room().emit('ConnectionStateChanged', 'reconnecting')
    expect(shown().roomId).toBe(7)
    await vi.advanceTimersByTimeAsync(limit)
    await settle()
    expect(shown()).toMatchObject({ status: 'error', roomId: null })
    await useVoice().join(7)
    expect(shown().status).toBe('connected')
  })

  test('replaced by another client of the account, it stays away, also when the team changes', async () => {
    await enter()
    room().emit('Disconnected', 'DUPLICATE_IDENTITY')
    await settle()
    await pushTeams(moveTo(5))
    expect(shown()).toEqual(lost)
  })

  test('replaced in the middle of a move to another team, it moves no more', async () => {
    await enter()
    await useVoice().toggleMic(true)
    const capture = hold(outside.capture)
    await pushTeams(moveTo(5))
    expect(useVoice().switchingTeams).toBe(true)
    room().emit('Disconnected', 'DUPLICATE_IDENTITY')
    await capture.resolve()
    expect([shown(), useVoice().switchingTeams]).toEqual([lost, false])
  })

  test.each([
    ['stays with a device that has taken it over meanwhile', 'phone', false],
    ['opens again when only its own claim was still to be answered', 'own', true],
  ])(
    'when the next team brings a lost connection back, the microphone %s',
    async (_case, claimant, isOpen) => {
      await enter()
      const voice = useVoice()
      await voice.toggleMic(true)
      const own = sent.at(-1)!.mic_claim
      const answer = (revision: number, id: unknown) =>
        voice.applyMicrophone({ room_id: 7, user_id: 1, revision, claim_id: id, request_id: id })
      if (claimant === 'phone') answer(1, own)
      room().emit('Disconnected')
      await settle()
      answer(2, claimant === 'phone' ? 'phone' : own)
      await pushTeams(moveTo(5))
      expect([shown().status, voice.micEnabled]).toEqual(['connected', isOpen])
    },
  )

  test.each<[string, () => unknown]>([
    ['changing teams', () => void pushTeams(moveTo(5))],
    ['cut off', () => room().emit('Disconnected')],
  ])("everybody's mute also closes the microphone of somebody who is %s", async (_case, interrupt) => {
    cachedRef('room-detail', [7]).value = { host_user_id: 2, voice_mute_all: false } as never
    await enter()
    await useVoice().toggleMic(true)
    interrupt()
    patchRoomDetail(7, { voice_mute_all: true })
    await settle()
    await pushTeams(moveTo(5))
    expect([shown().status, useVoice().micEnabled]).toEqual(['connected', false])
    expect(shown().notice).toBe('房主已关闭你的麦克风，需要发言时可以重新打开')
  })

  test("a microphone that was opened again after everybody's mute stays open when the room's state tells of it", async () => {
    cachedRef('room-detail', [7]).value = { host_user_id: 2, voice_mute_all: false } as never
    await enter()
    await useVoice().toggleMic(true)
    await room().localParticipant.setMicrophoneEnabled(false)
    expect(useVoice().micEnabled).toBe(false)
    await useVoice().toggleMic(true)
    patchRoomDetail(7, { voice_mute_all: true })
    await settle()
    expect(useVoice().micEnabled).toBe(true)
  })

  test("what is pushed while connecting outweighs the token's older word", async () => {
    micOnJoin.value = 'always'
    const connection = hold(outside.connect)
    await enter()
    useVoice().applyPermission({ room_id: 7, can_publish: false })
    useVoice().applyState({ room_id: 7, ...stateOf(2) })
    await connection.resolve()
    expect(useVoice()).toMatchObject({ canPublish: false, micEnabled: false, participants: [stateOf(2)] })
    expect(captures).toEqual([])
  })
})

describe('listening', () => {
  test("volumes multiply, deafening silences, and the user's other device is not played", async () => {
    await enter()
    const voice = useVoice()
    const [member, stranger, phone] = ['u-2.pc', 'recorder', 'u-1.phone'].map((identity) =>
      room().subscribe(identity),
    )
    const volumes = () => [member!.volume(), stranger!.volume()]
    expect([member!.element.isConnected, member!.element.muted, phone!.element.isConnected]).toEqual([
      true,
      true,
      false,
    ])

    outputVolume.value = 40
    voice.setParticipantVolume(2, 200)
    expect(volumes()).toEqual([0.8, 0.4])
    await voice.setDeaf(true)
    expect([...volumes(), room().subscribe('u-3').volume()]).toEqual([0, 0, 0])
    await voice.setDeaf(false)
    expect(volumes()).toEqual([0.8, 0.4])

    member!.unsubscribe()
    expect([member!.element.isConnected, stranger!.element.isConnected]).toEqual([false, true])
    await enter(null)
    expect(stranger!.element.isConnected).toBe(false)
  })

  test('the sound device rests while there is nobody to hear', async () => {
    await enter()
    const [mix] = mixes
    const seen = [mix!.isRunning]
    // The first member leaves before the sound device has started. The next member must still be heard.
    room().subscribe('u-2').unsubscribe()
    await settle()
    const member = room().subscribe('u-2')
    await settle()
    seen.push(mix!.isRunning)
    member.unsubscribe()
    await settle()
    expect([...seen, mix!.isRunning]).toEqual([false, true, false])
  })

  test('the others are heard again after the headphones were unplugged', async () => {
    await enter()
    const member = room().subscribe('u-2')
    await settle()
    vi.useFakeTimers()
    const play = vi.spyOn(member.element, 'play').mockResolvedValue()
    mixes[0]!.loseDevice()
    member.element.dispatchEvent(new Event('error'))
    await vi.advanceTimersByTimeAsync(3000)
    expect([mixes[0]!.isRunning, play.mock.calls.length]).toEqual([true, 1])

    // The device fails again while `outliveDevice` still checks whether the first restart has lasted.
    mixes[0]!.loseDevice()
    await vi.advanceTimersByTimeAsync(3000)
    expect(mixes[0]!.isRunning).toBe(true)

    // A member who arrives after everybody has left must be heard, too.
    mixes[0]!.loseDevice()
    member.unsubscribe()
    await vi.advanceTimersByTimeAsync(3000)
    room().subscribe('u-3')
    await vi.advanceTimersByTimeAsync(0)
    expect(mixes[0]!.isRunning).toBe(true)
  })

  test('speakers are known by their identity, and only those of the present media room', async () => {
    await enter()
    const old = room()
    old.emit(
      'ActiveSpeakersChanged',
      ['u-2', 'u-1.phone', 'u-3x'].map((identity) => ({ identity, isLocal: false })),
    )
    expect(useVoice().speakers.map(({ userId, local }) => [userId, local])).toEqual([
      [2, false],
      [1, true],
      [null, false],
    ])
    await enter(8)
    old.emit('ActiveSpeakersChanged', [{ identity: 'u-2' }])
    expect(useVoice().isSpeaking(2)).toBe(false)
  })

  test('nobody goes on speaking who has left, or while the connection is broken', async () => {
    await enter()
    const speaking = () => useVoice().speakers.map(({ userId }) => userId)
    const [user, member] = (room().activeSpeakers = [{ identity: 'u-1' }, { identity: 'u-2' }])
    room().emit('ActiveSpeakersChanged', [user, member])
    room().emit('ParticipantDisconnected', member)
    expect(speaking()).toEqual([1])
    room().emit('ConnectionStateChanged', 'reconnecting')
    expect([speaking(), room().activeSpeakers]).toEqual([[], []])
  })

  test('who takes their last microphone back in the middle of a word is silent', async () => {
    await enter()
    const getTrackPublication = vi.fn().mockReturnValueOnce({})
    const phone = { identity: 'u-2.phone', getTrackPublication }
    room().emit('ActiveSpeakersChanged', (room().activeSpeakers = [phone]))
    room().emit('TrackUnpublished', {}, phone)
    expect(useVoice().isSpeaking(2)).toBe(true)
    room().emit('TrackUnpublished', {}, phone)
    expect(useVoice().isSpeaking(2)).toBe(false)
  })

  test('of several output switches only the newest acts and fails', async () => {
    await enter()
    const first = hold(outside.switchDevice)
    for (const id of ['a', 'b', 'c']) {
      outputDevice.value = id
      await settle()
    }
    await first.reject(new Error('gone'))
    expect(outside.switchDevice.mock.calls.map(([, id]) => id)).toEqual(['a', 'c'])
    // This error means that the chosen headphones aren't plugged in, so it isn't reported.
    outside.switchDevice.mockRejectedValueOnce(new DOMException('', 'NotFoundError'))
    room().emit('MediaDevicesChanged')
    await settle()
    expect(shown().notice).toBeUndefined()
    outside.switchDevice.mockRejectedValueOnce(new Error('gone'))
    room().emit('MediaDevicesChanged')
    await settle()
    expect(shown().notice).toBe('切换扬声器失败')
  })
})
