import type { CurrentUser } from '@vostrala/api/records/session'
import type { RoomTeamsSnapshot, VoiceToken } from '@vostrala/api/records/voice'
import { afterEach, beforeAll, beforeEach, vi } from 'vitest'
import { createApp, type Ref } from 'vue'
import type { VoiceKeyState } from '../../../bridge'
import { installDataLayer, resetAccountData, storeContainer, useAccount } from '../../core/data'
import { socketReady } from '../../core/socket'
import * as settings from '../preferences/settings'
import { useRoomTeams } from '../teams/store'
import { captures, mixes, rooms } from './media-client.fixture'
import { useVoice } from './store'

// Simulates the surroundings of user 1 in room 7: server, socket, machine and media client. A test must import this
// file before the code that it tests. Otherwise that code would use the real ones.

const server = vi.hoisted(() => ({
  getVoiceToken: vi.fn<(roomId: number) => Promise<VoiceToken>>(),
  listRoomTeams: vi.fn<() => Promise<RoomTeamsSnapshot>>(),
  setRoomMemberTeam: vi.fn<() => Promise<RoomTeamsSnapshot>>(),
  createRoomTeam: vi.fn<() => Promise<RoomTeamsSnapshot>>(),
}))
const sent = vi.hoisted((): Record<string, unknown>[] => [])
vi.mock('../../core/api/voice', () => server)
vi.mock('../../core/socket', async (original) => ({
  ...(await original<object>()),
  socketReady: (await import('vue')).ref(true),
  socketSend: (_type: string, payload: Record<string, unknown>) => sent.push(payload),
}))
vi.mock('livekit-client', () => import('./media-client.fixture'))
vi.mock('../processor/graph', () => ({ PROCESSOR_NAME: 'vsl-voice-processor' }))
vi.mock('../teams/sounds', () => ({ queueTeamSounds() {}, stopTeamSounds() {} }))

const app = {
  askMicrophone: vi.fn(async () => true),
  openMicrophoneSettings: vi.fn(async () => {}),
  voiceTrace() {},
}
let reportKey: (state: VoiceKeyState) => void
vi.stubGlobal('vostrala', {
  app,
  voiceKey: {
    configure: async (code: string | null) => ({ code, pressed: false, availability: 'ready' }),
    onState: (listener: typeof reportKey) => ((reportKey = listener), () => {}),
  },
})

installDataLayer(createApp({}))

let ownTeam = 0
let revision = 1
const snapshot = (): RoomTeamsSnapshot => ({
  revision,
  teams: [{ id: 5, name: '1 队' }],
  memberships: [
    { user_id: 1, team_id: ownTeam, revision },
    { user_id: 2, team_id: 0, revision: 1 },
  ],
})

export const token = (part: Partial<VoiceToken> = {}): VoiceToken => ({
  url: 'wss://media.test',
  token: 'token',
  participants: [],
  ice_servers: [],
  channel_id: ownTeam,
  channel_revision: revision,
  ...part,
})

/** Waits until everything has run that needs no timer and no answer from the test. */
export async function settle() {
  await vi.dynamicImportSettled()
  await new Promise((resolve) => setTimeout(resolve))
  await vi.dynamicImportSettled()
}

/** Holds the mock's next call until the test answers it. */
export function hold<T>(mock: { mockReturnValueOnce(answer: Promise<T>): unknown }) {
  let resolve!: (answer: T) => void
  let reject!: (why: unknown) => void
  mock.mockReturnValueOnce(new Promise<T>((...ends) => ([resolve, reject] = ends)))
  return {
    resolve: (answer: T) => (resolve(answer), settle()),
    reject: (why: unknown) => (reject(why), settle()),
  }
}

export const world = {
  server,
  sent,
  app,
  socketReady: socketReady as Ref<boolean>,
  room: () => rooms.at(-1)!,
  async enter(roomId: number | null = 7) {
    useAccount().currentActiveRoom = roomId === null ? null : { id: roomId, title: '' }
    await settle()
  },
  /** Moves the user to a team on the server only. Returns the new snapshot. */
  moveTo(teamId: number) {
    ownTeam = teamId
    revision += 1
    return snapshot()
  },
  async pushTeams(pushed: RoomTeamsSnapshot) {
    useRoomTeams().apply({ type: 'push.room.teams', room_id: 7, ...pushed })
    await settle()
  },
  key: (pressed: boolean, code = 'KeyV') => reportKey({ code, pressed, availability: 'ready' }),
}

beforeAll(() => Promise.all([import('../media'), import('../processor')]))
beforeEach(() => {
  vi.resetAllMocks()
  ownTeam = 0
  revision = 1
  server.getVoiceToken.mockImplementation(async () => token())
  server.listRoomTeams.mockImplementation(async () => snapshot())
  world.socketReady.value = true
  useAccount().currentUser = { id: 1 } as CurrentUser
  useVoice()
})
afterEach(async () => {
  resetAccountData()
  // The next test needs a new store, because a store remembers that the system has allowed the microphone.
  useVoice().$dispose()
  delete storeContainer.state.value.voice
  settings.gateMode.value = 'off'
  settings.micOnJoin.value = 'never'
  settings.noiseSuppression.value = 'standard'
  settings.inputVolume.value = settings.outputVolume.value = 100
  settings.inputDevice.value = settings.outputDevice.value = 'default'
  await settle()
  rooms.length = mixes.length = captures.length = sent.length = 0
})
