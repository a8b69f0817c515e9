import { useQuery } from '@pinia/colada'
import type { FeatureFlags } from '@vostrala/api/records/session'
import { effectScope, onScopeDispose, reactive, ref, watch, type App, type Ref } from 'vue'
import { accountEpoch } from './account-epoch'

/** What the server switches on for this account; everything is off until it says so. */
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

function useDocumentVisible(): Ref<boolean> {
  const visible = ref(!document.hidden)
  const update = () => (visible.value = !document.hidden)
  document.addEventListener('visibilitychange', update)
  onScopeDispose(() => document.removeEventListener('visibilitychange', update))
  return visible
}

let askServer: () => Promise<unknown> = async () => {}

/** Follows the server's flags until the application goes. */
export function startFeatureFlags(
  app: App,
  query: (context: { signal: AbortSignal }) => Promise<unknown>,
): void {
  const scope = effectScope(true)
  app.onUnmount(() => scope.stop())
  const follow = () => {
    const visible = useDocumentVisible()
    const { data, refresh } = useQuery({
      key: () => ['features', accountEpoch.value],
      query,
      staleTime: 60_000,
      gcTime: 0,
      autoRefetch: true,
      refetchOnWindowFocus: 'always',
      refetchOnReconnect: 'always',
      enabled: () => visible.value,
    })
    askServer = () => refresh()
    watch(accountEpoch, () => applyFlags(null), { flush: 'sync' })
    watch(data, applyFlags, { immediate: true, flush: 'sync' })
  }
  app.runWithContext(() => scope.run(follow))
}

const pathFlags = [
  ['invoice', 'invoices'],
  ['cloud-host', 'cloud_hosts'],
  ['realname', 'realname'],
] as const

/** How long a page that depends on a flag waits for a server that hasn't told it yet. */
const ANSWER_MS = 5000

/** Whether the server has switched on the feature that a page of this path belongs to. */
export async function featureAllowsPath(path: string): Promise<boolean> {
  const needed = pathFlags.filter(([part]) => path.includes(part))
  const allowed = () => needed.every(([, flag]) => featureFlags[flag])
  if (!allowed()) {
    await Promise.race([askServer(), new Promise((resolve) => setTimeout(resolve, ANSWER_MS))])
  }
  return allowed()
}
