import { reactive } from 'vue'
import { accountEpoch } from '../../core/data'
import { useResource } from '../../core/resources'

export const useCheckinStatus = (clubId: () => number, enabled: () => boolean) =>
  reactive(useResource('club-checkin', () => [clubId()], { enabled }))

const SHARED_MS = 100
const justAsked = new Map<string, Promise<unknown>>()

/**
 * Fetches a query again and never rejects. A conversation has one card for every day, and all cards do this at the same
 * moments. Calls with the same `subject` share one request.
 */
export function refetchShared(subject: string, query: { refetch: () => Promise<unknown> }): Promise<unknown> {
  const key = `${accountEpoch.value}/${subject}`
  const running = justAsked.get(key)
  if (running) return running
  const forget = () => void (justAsked.get(key) === asked && justAsked.delete(key))
  const asked: Promise<unknown> = query.refetch().then(forget, forget)
  justAsked.set(key, asked)
  // If the request hangs, later calls must start a new one instead of sharing it.
  setTimeout(forget, SHARED_MS)
  return asked
}
