import { ref } from 'vue'

export type GuideOwner = 'software' | 'room'

/** One guide at a time in the whole page. */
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

/** A user is offered one guide in the life of the page, however often they come and go. */
export const canShowGuide = (userId: number) => !holder.value && !shownTo.has(userId)
export const markGuideShown = (userId: number) => void shownTo.add(userId)
