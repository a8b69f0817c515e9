import { ref } from 'vue'

export type GuideOwner = 'software' | 'room'

/** The guide that is open, or null. There is only one at a time in the whole page. */
const holder = ref<GuideOwner | null>(null)
const shownTo = new Set<number>()

export function claimGuide(owner: GuideOwner): boolean {
  if (holder.value) return false
  holder.value = owner
  return true
}

export function releaseGuide(owner: GuideOwner) {
  if (holder.value === owner) holder.value = null
}

/** Whether a guide may be offered: none is open, and the user has seen none since the page was loaded. */
export const canShowGuide = (userId: number) => !holder.value && !shownTo.has(userId)
export const markGuideShown = (userId: number) => void shownTo.add(userId)
