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
  /** Whether the recorder for the talk key is waiting for a key. */
  recording: Ref<boolean>
  pressed: Ref<boolean>
  gameLaunching: Ref<boolean>
  inviting: Ref<boolean>
  chatOpen: Ref<boolean>
  participantVolumes: ShallowRef<ReadonlyMap<number, number>>
  chatDraft: Ref<string>
  messages: ShallowRef<ChatMessage[]>
}

/** The part of the voice store that views use, with demo state. */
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

/** The part of the room-teams store that views use, with demo state. */
export interface TourTeams {
  teams: ComputedRef<RoomTeamsSnapshot['teams']>
  snapshot: ShallowRef<RoomTeamsSnapshot>
  pending: Ref<boolean>
  error: Ref<string>
  teamId(userId: number): number
  change(userId: number, teamId?: number): void
}

/** The part of the scope that only the tour of the whole client needs. */
export interface SoftwareTeaching {
  router: ShallowRef<Router | null>
  hasEvents: Ref<boolean>
  models(view: TeachingView, props: TeachingContext['props']): Record<string, unknown>
  club(clubId: number): Club | undefined
  /** Called at every step. Goes back to the first filters, period and club. */
  reset(): void
}

/** The scope as a tour's scene, scripts and coach know it. Views know only `TeachingScope`. */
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
  /** Sets the demo state from which a step of the room tour starts. */
  prepare(step: string): void
  pressKey(down: boolean): void
  dispose(): void
}

/** The demo data and actions of one scope, from which each `TourLayer` fills the model of its view. */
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
  /** Wraps a function so that it does nothing after the scope has ended. */
  guarded<Args extends unknown[], Result>(
    run: (...args: Args) => Result,
  ): (...args: Args) => Result | undefined
}

/** The members that a tour sets in a view's model. The compiler refuses names that the view doesn't read. */
export type DemoMembers<View extends TeachingView> = Partial<Record<ModelMember<View>, unknown>>

/** Returns a tour's members for the model of one view. All others keep the defaults of the view's schema. */
export type TourLayer = (world: TourWorld, context: TeachingContext) => Record<string, unknown>
