import type { ModelMember } from '../../../teaching/schemas'

/** Members of the page's model. Each part of the model is checked with this type, so that no other name compiles. */
export type Members = Partial<Record<ModelMember<'EventDetailView'>, unknown>>
