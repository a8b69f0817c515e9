import type { ModelMember } from '../../../teaching/schemas'

/** Names that the page reads of its model. Each subject's share is checked against it, so no other name compiles. */
export type ClubsMembers = Partial<Record<ModelMember<'ClubsView'>, unknown>>
