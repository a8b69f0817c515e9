import type { ModelMember } from '../../../teaching/schemas'

/** What a subject adds to the view's model: some of its members, and nothing else. */
export type Members = Partial<Record<ModelMember<'EventDetailView'>, unknown>>
