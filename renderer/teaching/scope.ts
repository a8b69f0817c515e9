import { hasInjectionContext, inject, type InjectionKey, type Ref } from 'vue'
import type { ModelMember, TeachingView } from './schemas'

export interface TeachingPerson {
  id: number
  nickname: string
  avatar_url: string
}

export interface TeachingClub {
  id: number
  name: string
  avatar_url: string
}

/** Layout facts that a tour's scene copies in. */
export interface TeachingPresentation {
  isMac: Ref<boolean>
  socialWidth: Ref<number>
  /** The tour through the whole client, as opposed to the one through a room. */
  overview: Ref<boolean>
  compact: Ref<boolean>
  /** Height that the coach's card takes. */
  coachSpace: Ref<number>
  profileCard: Ref<boolean>
}

export interface TeachingContext {
  props?: Readonly<Record<string, unknown>>
  emit?: (event: string, ...args: unknown[]) => void
}

/**
 * What a tour puts around real views so that they run on demo data. A view takes its whole model from here by its own
 * name, or builds its live one; after that it doesn't know the difference.
 */
export interface TeachingScope {
  /** Written as `data-room-teaching` on the scope's containers. */
  id: string
  presentation: TeachingPresentation
  person(userId: number): TeachingPerson | undefined
  club(clubId: number): TeachingClub | undefined
  /** Of the demo room's game, which the catalog may not have. */
  gameLogo: string
  model(view: TeachingView, context: TeachingContext): Record<string, unknown>
}

export const teachingScopeKey: InjectionKey<TeachingScope> = Symbol('room-teaching')

/** The tour around the calling view, or null when the view is live. */
export const useTeachingScope = (): TeachingScope | null =>
  hasInjectionContext() ? inject(teachingScopeKey, null) : null

/**
 * The model of a view that a tour can show: the tour's inside one, else the live one. A live model that lacks a name
 * of the view's schema doesn't compile, and neither does a view that reads any other.
 */
export function useViewModel<View extends TeachingView, Live extends Record<ModelMember<View>, unknown>>(
  view: View,
  createLive: () => Live,
  context: TeachingContext = {},
): Pick<Live, ModelMember<View>> {
  const scope = useTeachingScope()
  return scope ? (scope.model(view, context) as Live) : createLive()
}

/** Handlers that listen to the whole window leave alone what happens on a tour's demo screens. */
export const isTeachingEvent = (event: Event): boolean =>
  event
    .composedPath()
    .some((node) => node instanceof HTMLElement && node.closest('[data-room-teaching]') !== null)
