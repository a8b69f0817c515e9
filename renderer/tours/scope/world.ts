import type { ChatMessage, Conversation } from '@vostrala/api/records/chat'
import type { Club } from '@vostrala/api/records/clubs'
import type { RoomDetail, RoomMember } from '@vostrala/api/records/rooms'
import type { CurrentUser } from '@vostrala/api/records/session'
import type { RoomTeamsSnapshot } from '@vostrala/api/records/voice'
import type { ComputedRef, Ref, ShallowRef } from 'vue'
import type { Router } from 'vue-router'
import type { TeachingContext, TeachingScope } from '../../teaching'
import type { ModelMember, TeachingView } from '../../teaching/schemas'
import type { GateMode, VoiceKeyCode, VoiceSpeaker } from '../../voice'

export type TourRole = 'member' | 'host'

/** Demo state that the tours' scripts read and set. */
export interface TourState {
  mic: Ref<boolean>
  mode: Ref<GateMode>
  talkKey: Ref<VoiceKeyCode>
  /** The talk-key recorder waits for a key. */
  recording: Ref<boolean>
  pressed: Ref<boolean>
  gameLaunching: Ref<boolean>
  inviting: Ref<boolean>
  chatOpen: Ref<boolean>
  participantVolumes: ShallowRef<ReadonlyMap<number, number>>
  chatDraft: Ref<string>
  messages: ShallowRef<ChatMessage[]>
}

/** What views use of the voice store, on demo state. */
export interface TourVoice {
  roomId: Ref<number>
  status: Ref<'connected'>
  micEnabled: Ref<boolean>
  micPending: Ref<null>
  canPublish: Ref<boolean>
  deafened: Ref<boolean>
  switchingTeams: Ref<boolean>
  notice: Ref<null>
  gateLevel: Ref<null>
  pushToTalkAvailability: Ref<'ready'>
  channelName: ComputedRef<string>
  speakers: ComputedRef<VoiceSpeaker[]>
  participants: ComputedRef<{ user_id: number; mic: boolean; deaf: boolean }[]>
  isSpeaking(userId: number): boolean
  toggleMic(on: boolean): Promise<void>
  setDeaf(deaf: boolean): Promise<void>
  participantVolume(userId: number): number
  setParticipantVolume(userId: number, volume: number): void
  trace(...details: unknown[]): void
  notify(...details: unknown[]): never
}

/** What views use of the room-teams store. */
export interface TourTeams {
  teams: ComputedRef<RoomTeamsSnapshot['teams']>
  snapshot: ShallowRef<RoomTeamsSnapshot>
  pending: Ref<boolean>
  error: Ref<string>
  teamId(userId: number): number
  change(userId: number, teamId?: number): void
}

/** The part of the tour through the whole client. */
export interface SoftwareTeaching {
  router: ShallowRef<Router | null>
  hasEvents: Ref<boolean>
  models(view: TeachingView, props: TeachingContext['props']): Record<string, unknown>
  club(clubId: number): Club | undefined
  /** Back to the first filters, period and club; at every step. */
  reset(): void
}

/** What a tour's scene, its scripts and its coach have of the scope; views know only `TeachingScope`. */
export interface TourScope extends TeachingScope {
  active: Readonly<Ref<boolean>>
  software: SoftwareTeaching
  role: Ref<TourRole>
  selfId: number
  peerId: number
  roomId: number
  room: ComputedRef<RoomDetail>
  voice: TourVoice
  teams: ShallowRef<RoomTeamsSnapshot>
  state: TourState
  /** The demo state that a step of the room tour starts from. */
  prepare(step: string): void
  pressKey(down: boolean): void
  dispose(): void
}

/** What the layers that fill a view's model are made from; belongs to one scope. */
export interface TourWorld extends Pick<TourScope, 'presentation' | 'room' | 'voice' | 'state'> {
  /** The demo user's account record, reactive. */
  session: CurrentUser
  roomTeams: TourTeams
  roster: ComputedRef<RoomMember[]>
  isHost: ComputedRef<boolean>
  isSpeaking: ComputedRef<boolean>
  activeRoom: ComputedRef<{ id: number; title: string } | null>
  conversations: Record<'room' | 'club' | 'direct', Conversation>
  deafened: Ref<boolean>
  testing: Ref<boolean>
  inputVolume: Ref<number>
  outputVolume: Ref<number>
  /** Runs only while the scope is active; afterwards does nothing. */
  guarded<Args extends unknown[], Result>(
    run: (...args: Args) => Result,
  ): (...args: Args) => Result | undefined
}

/** What a tour lays over a view's schema. A name that the view doesn't read doesn't compile. */
export type DemoMembers<View extends TeachingView> = Partial<Record<ModelMember<View>, unknown>>

/** Fills the model of one view; whatever it doesn't name keeps the default of the view's schema. */
export type TourLayer = (world: TourWorld, context: TeachingContext) => Record<string, unknown>
