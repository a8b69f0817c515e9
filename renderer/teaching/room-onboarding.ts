import { ref, shallowRef } from 'vue'
import { createOnboarding, offerWhenQuiet } from './onboarding'

export const roomOnboardingSteps = [
  'welcome',
  'launch',
  'invite',
  'chat',
  'microphone',
  'volume',
  'teams',
  'activation',
  'key',
  'done',
] as const
export type RoomOnboardingStep = (typeof roomOnboardingSteps)[number]

const tour = createOnboarding('room', 'vostrala.room-onboarding.v2.')

export const roomOnboardingOpen = tour.open
export const roomOnboardingStep = ref<RoomOnboardingStep>('welcome')
export const finishRoomOnboarding = tour.finish

interface RoomOnboardingContext {
  roomId: number
  memberIds: number[]
  /** Whether the client can start the room's game. */
  canLaunch: boolean
}

/** The room in which the user has a seat, as its page last showed it. */
export const roomOnboardingContext = shallowRef<RoomOnboardingContext | null>(null)

/** Opens the tour through a room for the user, also when they have seen it before. */
export function startRoomOnboarding(userId: number | undefined): void {
  if (tour.start(userId)) roomOnboardingStep.value = 'welcome'
}

/** Opens the tour for a user who hasn't seen it, as soon as `mayStart` allows it. Ends with the caller's scope. */
export function watchRoomOnboarding(userId: () => number | undefined, mayStart: () => boolean): void {
  offerWhenQuiet(tour, { userId, mayStart, quietMs: 0, start: startRoomOnboarding })
}
