// oxfmt-ignore
import { hold, settle, world } from '../session/voice.fixture'
import { beforeEach, describe, expect, test } from 'vitest'
import {
  gateMode,
  inputDevice,
  inputVolume,
  micWasOn,
  noiseSuppression,
  pushToTalkSuspended,
} from '../preferences/settings'
import { captures, outside } from '../session/media-client.fixture'
import { useVoice, type VoiceStore } from '../session/store'

const { sent, app, room, key } = world
let voice: VoiceStore
/**
 * A missing track counts as not heard, so this also works before publishing and after leaving.
 */
const isHeard = () => room().track?.isAudible ?? false
/**
 * Has the name and the message by which `isNoMicrophoneError` recognizes a missing device.
 */
const missing = () => new DOMException('Requested device not found', 'NotFoundError')

beforeEach(async () => {
  await world.enter()
  voice = useVoice()
})

test('the claim goes out before anything is captured, and the choice is remembered', async () => {
  // Holding the capture stops the operation between the claim and the open device. The frame sent
  // by then says `mic: false` but already carries the claim.
  const capture = hold(outside.capture)
  void voice.toggleMic(true)
  await settle()
  expect(sent.at(-1)).toMatchObject({ mic: false, takeover: true, mic_claim: expect.stringMatching(/./) })
  expect(voice.micPending).toBe(true)
  await capture.resolve()
  expect(sent.at(-1)).toMatchObject({ mic: true })
  expect([isHeard(), voice.micPending, micWasOn.value]).toEqual([true, null, true])
  await voice.toggleMic(false)
  expect([isHeard(), voice.micEnabled, micWasOn.value]).toEqual([false, false, false])
  await voice.toggleMic(true)
  // The microphone was opened twice, but the system was asked for permission only once.
  expect(app.askMicrophone).toHaveBeenCalledOnce()
})

test('a claim that the server has dropped is made again for the new membership, until it is answered', async () => {
  await voice.toggleMic(true)
  const { mic_claim } = sent.at(-1)!
  // The claim hasn't been answered yet, so the move to a new membership repeats it with `takeover`
  // and the same id.
  await world.pushTeams(world.moveTo(0))
  expect(sent.at(-1)).toMatchObject({ channel_revision: 2, mic: true, takeover: true, mic_claim })
  await voice.toggleMic(false)
  expect(sent.at(-1)).not.toHaveProperty('takeover')
  await voice.toggleMic(true)
  const own = sent.at(-1)!.mic_claim
  // This push names the own claim as both owner and request, which settles it. The next move still
  // carries the claim, but no longer `takeover`.
  voice.applyMicrophone({ room_id: 7, user_id: 1, revision: 1, claim_id: own, request_id: own })
  await world.pushTeams(world.moveTo(0))
  expect(sent.at(-1)).toMatchObject({ channel_revision: 3, mic: true, mic_claim: own })
  expect(sent.at(-1)).not.toHaveProperty('takeover')
})

// The first two cases use `void`, so the test can go on to release the capture even if they wait
// for it. `leave` is awaited while the capture is held, so it must not depend on it.
test.each<[string, () => unknown]>([
  ['turning it off', () => void voice.toggleMic(false)],
  ['deafening', () => void voice.setDeaf(true)],
  ["the host's mute", () => voice.applyPermission({ room_id: 7, can_publish: false })],
  ['leaving', () => voice.leave()],
])('%s while the device starts: nothing is sent and the capture ends', async (_case, interrupt) => {
  const capture = hold(outside.capture)
  const turningOn = voice.toggleMic(true)
  await settle()
  await interrupt()
  await capture.resolve()
  await turningOn
  expect([room().track, voice.micEnabled, voice.micPending]).toEqual([undefined, false, null])
  // The device did start in the end. Its track has to be stopped and not merely ignored, or the
  // microphone would stay in use.
  expect(captures[0]!.mediaStreamTrack.readyState).toBe('ended')
})

test('an overtaken operation keeps its failure to itself', async () => {
  const capture = hold(outside.capture)
  const first = voice.setMic(true)
  await settle()
  const second = voice.setMic(true)
  // The first call fails after the second has begun. If its error got out, `Promise.all` would
  // reject and the test would fail.
  await capture.reject(new Error('busy'))
  await Promise.all([first, second])
  expect(isHeard()).toBe(true)
})

test('while deafened only the user opens the microphone, and hears again by it', async () => {
  await voice.setDeaf(true)
  // `setMic` has no effect while deafened. `toggleMic` stands for the user's own click and lifts
  // the deafening too.
  await voice.setMic(true)
  expect(isHeard()).toBe(false)
  await voice.toggleMic(true)
  expect([isHeard(), voice.deafened]).toEqual([true, false])
})

test("the host's mute closes it and holds until it is lifted", async () => {
  await voice.toggleMic(true)
  // The room id is a string here and a number below. Both have to match the room.
  voice.applyPermission({ room_id: '7', can_publish: false })
  await voice.toggleMic(true)
  await settle()
  expect([isHeard(), voice.notice?.text]).toEqual([false, '房主已将你静音'])
  // Lifting the mute changes the notice but doesn't open the microphone again.
  voice.applyPermission({ room_id: 7, can_publish: true })
  expect([isHeard(), voice.notice?.text]).toEqual([false, '房主已允许你发言'])
})

test('muted in the instant of publishing, nobody waits for the answer that does not come', async () => {
  // The publication stays unanswered through the mute, so `toggleMic` has to end without it.
  const publishing = hold(outside.publish)
  const refused = voice.toggleMic(true)
  await settle()
  voice.applyPermission({ room_id: 7, can_publish: false })
  await refused
  await settle()
  expect([voice.micPending, captures[0]!.mediaStreamTrack.readyState]).toEqual([null, 'ended'])

  voice.applyPermission({ room_id: 7, can_publish: true })
  await voice.toggleMic(true)
  const { track } = room()
  // The first publication is answered when a second track is already up. The late answer must
  // neither replace that track nor close it.
  await publishing.resolve()
  expect([room().track, isHeard(), voice.micEnabled]).toEqual([track, true, true])
})

// Each push gives a revision, the claim that owns the microphone and the claim that it answers.
// The microphone closes once its own claim has been answered and the newest revision names another
// owner. So (1, other) alone leaves it on, while (2, other) followed by a late (1, own) closes it.
// A lower revision that comes late changes nothing, and neither does one that isn't a number.
test.each<[string, [revision: unknown, owner: string, request: string][], boolean]>([
  [
    'its own claim wins',
    [
      [1, 'own', 'own'],
      [2, 'own', 'own'],
    ],
    true,
  ],
  ['another wins before its own is answered', [[1, 'other', 'other']], true],
  [
    'another wins afterwards',
    [
      [1, 'own', 'own'],
      [2, 'other', 'other'],
    ],
    false,
  ],
  [
    'a late answer names it, but another has won since',
    [
      [2, 'other', 'other'],
      [1, 'own', 'own'],
    ],
    false,
  ],
  [
    'an older claim is told late',
    [
      [2, 'own', 'own'],
      [1, 'other', 'other'],
    ],
    true,
  ],
  [
    'the revision makes no sense',
    [
      [1, 'own', 'own'],
      ['2', 'other', 'other'],
    ],
    true,
  ],
])('between devices: %s', async (_case, pushes, staysOn) => {
  await voice.toggleMic(true)
  // The claim's id is made at run time, so the table says `own` and the id is read from the first
  // frame with `takeover`.
  const id = (name: string) => (name === 'own' ? sent.find(({ takeover }) => takeover)!.mic_claim : name)
  for (const [revision, owner, request] of pushes)
    voice.applyMicrophone({ room_id: 7, user_id: 1, revision, claim_id: id(owner), request_id: id(request) })
  await settle()
  expect(isHeard()).toBe(staysOn)
  expect(voice.notice?.text).toBe(staysOn ? undefined : '已在其他设备打开语音，本机麦克风已关闭')
})

describe('a microphone that fails', () => {
  test('refused by the system: the notice leads to its settings, and it is asked again', async () => {
    app.askMicrophone.mockResolvedValueOnce(false)
    // `toggleMic` rejects here. Its error goes to `notify`, just as `act` of the voice bar does
    // it.
    await voice.toggleMic(true).catch(voice.notify)
    expect(voice.notice).toMatchObject({
      text: '没有麦克风权限，请在系统设置中允许访问',
      action: { label: '打开系统设置' },
    })
    voice.runNoticeAction(voice.notice!.id)
    expect(app.openMicrophoneSettings).toHaveBeenCalled()
    await voice.toggleMic(true)
    expect(isHeard()).toBe(true)
  })

  test('missing: the phone is offered until the room is left', async () => {
    outside.capture.mockRejectedValue(missing())
    // The older notice has to be gone afterwards, as the offer of the phone takes its place.
    voice.notify('旧消息')
    await voice.toggleMic(true)
    expect([voice.phoneVoiceOpen, voice.notice]).toEqual([true, null])
    await world.enter(null)
    expect(voice.phoneVoiceOpen).toBe(false)
  })

  // Both cases then go through the same call that turns the microphone off. What tells them apart
  // is the captured track: if it has ended, the device is gone, and if it is still live, the host
  // closed it.
  test.each([
    ['unplugged', () => room().track!.stop(), '没有检测到麦克风，请连接麦克风或耳机后重试'],
    ['closed by the host', () => {}, '房主已关闭你的麦克风，需要发言时可以重新打开'],
  ])('%s: the user is told, and a team switch does not open it again', async (_case, cause, text) => {
    await voice.toggleMic(true)
    cause()
    await room().localParticipant.setMicrophoneEnabled(false)
    expect([voice.micEnabled, voice.notice?.text]).toEqual([false, text])
    // A move keeps an open microphone open, so this checks that the closing lasts beyond the old
    // membership.
    await world.pushTeams(world.moveTo(5))
    expect(voice.micEnabled).toBe(false)
  })

  test.each(['TrackMuted', 'TrackUnmuted'])(
    '%s of somebody else while it is being replaced says nothing of it',
    async (event) => {
      await voice.toggleMic(true)
      const capture = hold(outside.capture)
      const replaced = room().track!.restartTrack()
      // The event belongs to `u-2` but comes while the own track restarts. A listener that didn't
      // check the participant would take it for the own microphone.
      room().emit(event, {}, { identity: 'u-2' })
      await capture.resolve()
      await replaced
      expect([isHeard(), voice.micEnabled, voice.notice]).toEqual([true, true, null])
    },
  )

  test('lost in a failed switch: it shows as off and can be opened again', async () => {
    await voice.toggleMic(true)
    outside.capture.mockRejectedValueOnce(missing())
    // The switch is played as a restart of the track. Its capture fails, so the old track is lost
    // and no new one comes.
    outside.switchDevice.mockImplementationOnce(() => room().track!.restartTrack())
    // Changing the setting is enough to start the switch, because `followDevices` watches it.
    inputDevice.value = 'gone'
    await settle()
    expect([voice.micEnabled, voice.notice?.text]).toEqual([false, '切换麦克风失败'])
    await voice.toggleMic(true)
    expect(isHeard()).toBe(true)
  })
})

test.each([
  [
    'a reconnection that lost it captures anew',
    () => room().emit('ConnectionStateChanged', 'connected'),
    ['ended', 'live'],
  ],
  ['leaving still ends its capture', () => voice.leave(), ['ended']],
])('a track between two connections: %s', async (_case, happen, states) => {
  await voice.toggleMic(true)
  // The room no longer has the track, but its capture still runs. Whatever happens next has to end
  // that capture, and the expected states list all captures in order.
  room().track = undefined
  room().emit('LocalTrackUnpublished')
  await happen()
  await settle()
  expect(captures.map(({ mediaStreamTrack }) => mediaStreamTrack.readyState)).toEqual(states)
})

describe('processing', () => {
  test('it comes and goes with the settings, and the browser suppresses noise only as the standard', async () => {
    await voice.toggleMic(true)
    const track = room().track!
    inputVolume.value = 50
    noiseSuppression.value = 'enhanced'
    await settle()
    // A volume of 50 becomes a gain of 0.5. The processor now removes the noise, so the browser's
    // own suppression is off.
    expect(track.processor?.config).toMatchObject({ gain: 0.5, denoise: true })
    expect(track.settings.noiseSuppression).toBe(false)
    // At full volume with standard suppression nothing is left for the processor to do, so it is
    // removed.
    inputVolume.value = 100
    noiseSuppression.value = 'standard'
    await settle()
    expect([track.processor, track.settings.noiseSuppression, isHeard()]).toEqual([undefined, true, true])
  })

  // Without the processor, `auto` goes on with unprocessed sound. Push-to-talk would then send
  // without its key, so the microphone is closed instead.
  test.each([
    ['auto', true, '降噪和语音激活没能开启，声音会直接发出去'],
    ['push-to-talk', false, '按键说话没能开启，麦克风已关闭，请重试'],
  ] as const)('when it cannot start for %s', async (mode, staysOn, notice) => {
    await voice.toggleMic(true)
    outside.attachProcessor.mockRejectedValue(new Error('no worklet'))
    gateMode.value = mode
    await settle()
    expect([isHeard(), voice.micEnabled, voice.notice?.text]).toEqual([staysOn, staysOn, notice])
    // A second attempt while the processor still can't start must end in the same way. Only the
    // outcome counts, so a rejection is ignored.
    await voice.toggleMic(true).catch(() => {})
    await settle()
    expect(isHeard()).toBe(staysOn)
  })

  test('push-to-talk sends only while its key is down, and stops at once', async () => {
    gateMode.value = 'push-to-talk'
    await voice.toggleMic(true)
    // The microphone counts as enabled although nothing is audible, because only the key is
    // missing.
    expect([room().publishedAudible, voice.micEnabled, voice.pushToTalkAvailability]).toEqual([
      false,
      true,
      'ready',
    ])
    key(true, 'KeyB')
    expect(isHeard()).toBe(false)
    key(true)
    expect(isHeard()).toBe(true)
    // While suspended, a press has no effect. The first press afterwards opens the microphone
    // again.
    pushToTalkSuspended.value = true
    key(true)
    expect(isHeard()).toBe(false)
    pushToTalkSuspended.value = false
    key(true)
    expect(isHeard()).toBe(true)
    // This isn't awaited, because the sound has to stop before the call's asynchronous part is
    // done.
    void voice.setDeaf(true)
    expect(isHeard()).toBe(false)
  })

  test('changing to push-to-talk silences an open microphone before the processor is there', async () => {
    await voice.toggleMic(true)
    const attaching = hold(outside.attachProcessor)
    gateMode.value = 'push-to-talk'
    // Nothing is awaited since the setting changed. A later silence would let sound out without
    // the key while the processor loads.
    expect(isHeard()).toBe(false)
    await settle()
    await attaching.resolve()
    expect(isHeard()).toBe(false)
    key(true)
    expect(isHeard()).toBe(true)
  })

  test('leaving while the processor loads ends the capture without waiting for it', async () => {
    gateMode.value = 'push-to-talk'
    // This is never released, so the test would hang if `leave` waited for the processor.
    hold(outside.attachProcessor)
    void voice.toggleMic(true)
    await settle()
    // The device is already captured, but its track stays disabled as long as the processor isn't
    // attached.
    expect(captures[0]!.mediaStreamTrack).toEqual({ enabled: false, readyState: 'live' })
    await voice.leave()
    expect(captures[0]!.mediaStreamTrack.readyState).toBe('ended')
  })
})
