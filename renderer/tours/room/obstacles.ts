import type { RoomOnboardingStep } from '../../teaching'
import { placeRect, type Rect } from '../coach/placement'
import { boxesAround } from '../coach/spotlight'
import { roomTourSteps } from './steps'
import type { RoomTargets } from './targets'

/** The area of the menu, panel or dialog that a step's script will open. The card is placed before it opens. */
const openings: Partial<Record<RoomOnboardingStep, (targets: RoomTargets) => Rect | undefined>> = {
  invite() {
    const width = Math.min(420, innerWidth - 40)
    const height = Math.min(innerHeight * 0.46 + 220, innerHeight - 40)
    return { left: (innerWidth - width) / 2, top: (innerHeight - height) / 2, width, height }
  },
  chat({ all }) {
    const panel = all('social-panel')[0]?.getBoundingClientRect().width ?? 0
    const width = panel > 100 ? panel : Math.min(380, innerWidth)
    return { left: innerWidth - width, top: 0, width, height: innerHeight }
  },
  volume({ all }) {
    const box = all('member-volume')[0]?.getBoundingClientRect()
    return (
      box && {
        left: Math.max(8, box.right - 248),
        top: Math.max(8, box.top >= 162 ? box.top - 154 : box.bottom + 8),
        width: Math.min(248, innerWidth - 16),
        height: 146,
      }
    )
  },
  microphone({ button }) {
    const anchor = button('mic-button')
    if (!anchor) return undefined
    const isBeside = anchor.closest('.voice.compact') !== null
    const size = isBeside ? { width: 196, height: 56 } : { width: 48, height: 196 }
    return placeRect(anchor.getBoundingClientRect(), size, viewport(), isBeside ? 'side' : 'center')
  },
  teams: ({ button }) => menuBelow(button('team-picker')),
  activation: ({ all }) => menuBelow(all('voice-mode').at(-1)?.parentElement),
}

const viewport = () => ({ width: innerWidth, height: innerHeight })

function menuBelow(anchor?: HTMLElement | null) {
  const box = anchor?.getBoundingClientRect()
  return box && placeRect(box, { width: Math.max(176, box.width), height: 190 }, viewport())
}

/** Returns the areas that the coach's card avoids, or undefined if the step's main element isn't there. */
export function roomTourObstacles(step: RoomOnboardingStep, targets: RoomTargets): Rect[] | undefined {
  const { highlights } = roomTourSteps[step]
  const main = { microphone: 'mic-button', teams: 'self-member' }[step as string] ?? highlights[0]!
  if (!targets.all(main).length) return undefined
  const kept = step === 'microphone' ? ['mic-button', 'voice-bar'] : highlights
  const opening = openings[step]?.(targets)
  return [...boxesAround(targets.all(...kept)), ...(opening ? [opening] : [])]
}
