import { storedRef } from '../../core/stored'

export type RoomsLayout = 'cards' | 'list'

/** The layout of all lists of rooms. */
export const roomsLayout = storedRef<RoomsLayout>('vostrala.rooms.layout', (text) =>
  text === 'list' ? 'list' : 'cards',
)
