import type { IdentityItem } from '@vostrala/api/records/account'
import { computed, reactive, ref } from 'vue'
import { featureFlags } from '../../core/data'
import { diagnosticsVisible } from '../../core/diagnostics-mode'
import { formatDate } from '../../core/format'
import { useResource } from '../../core/resources'
import { useSession } from '../../core/session'
import type { IconName } from '../../ui'

const icons: Record<string, IconName> = {
  phone: 'phone',
  email: 'mail',
  qq: 'qq',
  wechat: 'wechat',
  steam: 'steam',
}

const unboundHints: Record<string, string> = {
  steam: '如无法加载页面，请先开启加速器',
  qq: '绑定后可使用QQ登录',
  wechat: '绑定即可通过微信接收赛事消息',
}

function isOffered({ provider }: IdentityItem): boolean {
  if (provider === 'phone') return featureFlags.sms
  if (provider === 'email') return featureFlags.email
  return diagnosticsVisible.value || !['qq', 'wechat', 'steam'].includes(provider)
}

/** The phone number, e-mail address and accounts of other companies with which the user can be reached or sign in. */
export function useIdentityList() {
  const { currentUser } = useSession()
  const identitiesQuery = reactive(useResource('identities', []))
  const identities = computed(() => identitiesQuery.data)

  /** Whether to show when the identity was bound. Not needed for a phone number that was bound at registration. */
  function showBoundAt({ provider, bound_at: boundAt }: IdentityItem): boolean {
    if (!boundAt) return false
    return provider !== 'phone' || formatDate(boundAt) !== formatDate(currentUser.value?.created_at)
  }

  return {
    identitiesQuery,
    identities,
    visibleIdentities: computed(() => identities.value?.items.filter(isOffered) ?? []),
    isGuest: computed(() => identities.value?.phone === ''),
    hasPassword: computed(() => identities.value?.has_password ?? false),
    passwordUpdatedAt: computed(() => formatDate(identities.value?.password_updated_at)),
    rawPhone: computed(() => currentUser.value?.phone ?? ''),
    phoneLoginOpen: ref(false),
    brandColor: { qq: '#12b7f5', wechat: '#07c160', steam: '#66c0f4' } as Record<string, string>,
    providerIcon: (provider: string): IconName => icons[provider] ?? 'user',
    unboundHint: ({ provider }: IdentityItem) => unboundHints[provider] ?? '未绑定',
    showBoundAt,
  }
}
