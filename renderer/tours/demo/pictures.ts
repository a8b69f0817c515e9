/*
 * Turns the bundled SVG sources into data URLs once, when the module loads, and groups them by
 * use. The markup is percent-encoded, because a bare # in a colour would end the URL's data and
 * start a fragment.
 */
import building from './pictures/building-club.svg?raw'
import campfire from './pictures/campfire-club.svg?raw'
import event from './pictures/event-cover.svg?raw'
import game from './pictures/game-logo.svg?raw'
import orange from './pictures/orange.svg?raw'
import self from './pictures/self.svg?raw'
import title from './pictures/title.svg?raw'
import wood from './pictures/wood.svg?raw'

/** Returns the picture as a data URL, which needs no request. */
const picture = (svg: string) => `data:image/svg+xml,${encodeURIComponent(svg.trim())}`

export const avatars = { self: picture(self), orange: picture(orange), wood: picture(wood) }
export const clubAvatars = { building: picture(building), campfire: picture(campfire) }
export const gameLogo = picture(game)
export const titleIcon = picture(title)
export const eventCover = picture(event)
