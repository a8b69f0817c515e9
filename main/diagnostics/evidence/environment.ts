/*
 * Resolves to the same `unavailable` record on each call and reads none of its arguments.
 */
import type { Fields } from '../context'

export async function collectEnvironment(
  _signal: AbortSignal,
  _apiOrigin: string,
  _resolveProxy: (url: string) => Promise<string>,
  _options?: { relatedSoftware?: boolean; targets?: string[] },
): Promise<Fields> {
  return { status: 'unavailable' }
}
