import type { ModelMember } from '../../../teaching/schemas'

/** The type of a part of the view's model. It allows only members of that model. */
export type Members = Partial<Record<ModelMember<'EventDetailView'>, unknown>>
