import { useQuery } from '@pinia/colada'
import type { FeatureFlags } from '@vostrala/api/records/session'
import { effectScope, reactive, watch, type App, type Ref } from 'vue'
import { apiRequest } from '../request'
import { accountEpoch } from './account-epoch'

/** The features that the server has switched on for this account. All are off until the server has answered. */
export const featureFlags = reactive<FeatureFlags>({
  account_recovery: false,
  sms: false,
  email: false,
  realname: false,
  invoices: false,
  cloud_hosts: false,
  oauth: false,
  payments: false,
  ticket_purchase: false,
  ticket_usage: false,
  club_checkins: false,
  club_gatherings: false,
  club_service_ai: false,
  club_referrals: false,
  account_changes: false,
  totp_binding: false,
  reputation: false,
  registration: false,
})

function applyFlags(answer: unknown): void {
  const flags = (answer ?? {}) as Record<string, unknown>
  for (const name of Object.keys(featureFlags) as (keyof FeatureFlags)[])
    featureFlags[name] = flags[name] === true
}

/** How long the page waits for its first flags before it starts without them. */
const FIRST_ANSWER_MS = 5000

/**
 * Keeps `featureFlags` up to date until the application is unmounted. `ready` settles with the first answer, even a
 * failed one, and after five seconds at the latest, so that a server that hangs doesn't keep the page from starting.
 */
export function startFeatureFlags(
  app: App,
  /** Whether the window is visible, as reported by the shell: `document.hidden` stays false in the tray. */
  visible: Readonly<Ref<boolean>>,
): { ready: Promise<unknown>; dispose: () => void } {
  const scope = effectScope(true)
  const dispose = () => scope.stop()
  const start = () => {
    const flags = useQuery({
      key: () => ['features', accountEpoch.value],
      query: () => apiRequest('/public/features'),
      staleTime: 60_000,
      gcTime: 0,
      autoRefetch: true,
      refetchOnReconnect: 'always',
      enabled: () => visible.value,
    })
    watch(visible, (shown) => shown && void flags.refetch(), { flush: 'sync' })
    watch(accountEpoch, () => applyFlags(null), { flush: 'sync' })
    watch(flags.data, applyFlags, { immediate: true })
    return Promise.race([flags.refresh(), new Promise((resolve) => setTimeout(resolve, FIRST_ANSWER_MS))])
  }
  const ready = app.runWithContext(() => scope.run(start)!)
  app.onUnmount(dispose)
  return { ready, dispose }
}

const pathFlags = [
  ['invoice', 'invoices'],
  ['cloud-host', 'cloud_hosts'],
  ['realname', 'realname'],
] as const

/** Whether the server has switched on the feature that a page of this path belongs to. */
export const featureAllowsPath = (path: string): boolean =>
  pathFlags.every(([part, flag]) => !path.includes(part) || featureFlags[flag])
