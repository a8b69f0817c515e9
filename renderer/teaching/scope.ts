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

/** Facts about the layout, which a tour's scene keeps up to date. */
export interface TeachingPresentation {
  isMac: Ref<boolean>
  socialWidth: Ref<number>
  /** True in the tour of the whole client, false in the tour of a room. */
  overview: Ref<boolean>
  compact: Ref<boolean>
  /** The height that the coach's card takes, in pixels. */
  coachSpace: Ref<number>
  profileCard: Ref<boolean>
}

export interface TeachingContext {
  props?: Readonly<Record<string, unknown>>
  emit?: (event: string, ...args: unknown[]) => void
}

/**
 * What a tour provides to the real views that it shows, so that they run on demo data. Inside a tour, a view gets its
 * whole model from here, by its own name. Elsewhere it creates its live model. The rest of the view is the same.
 */
export interface TeachingScope {
  /** The value of `data-room-teaching` on the elements that belong to this scope. */
  id: string
  presentation: TeachingPresentation
  person(userId: number): TeachingPerson | undefined
  club(clubId: number): TeachingClub | undefined
  /** The logo of the demo room's game, which the catalog may not contain. */
  gameLogo: string
  model(view: TeachingView, context: TeachingContext): Record<string, unknown>
}

export const teachingScopeKey: InjectionKey<TeachingScope> = Symbol('room-teaching')

/** Returns the scope of the tour around the calling view, or null if the view is live. */
export const useTeachingScope = (): TeachingScope | null =>
  hasInjectionContext() ? inject(teachingScopeKey, null) : null

/**
 * Returns the model of a view that a tour can show: inside a tour the tour's model, else the live one. The compiler
 * refuses a live model that lacks a name of the view's schema, and a view that reads any other name.
 */
export function useViewModel<View extends TeachingView, Live extends Record<ModelMember<View>, unknown>>(
  view: View,
  createLive: () => Live,
  context: TeachingContext = {},
): Pick<Live, ModelMember<View>> {
  const scope = useTeachingScope()
  return scope ? (scope.model(view, context) as Live) : createLive()
}

/** Returns whether an event belongs to a tour's demo screens. Handlers for the whole window ignore such events. */
export const isTeachingEvent = (event: Event): boolean =>
  event
    .composedPath()
    .some((node) => node instanceof HTMLElement && node.closest('[data-room-teaching]') !== null)
