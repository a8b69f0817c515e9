import type { Page } from '@vostrala/api/records/page'
import type { ReferralRecord } from '@vostrala/api/records/rewards'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { useResource } from '../../core/resources'
import { failureText, useCopied } from '../../ui'

const referralInviteMessage = (club: string, code: string): string =>
  `来${club}一起玩！注册沃斯拉后 24 小时内，填写我的邀请码 ${code}，我们都可以获得俱乐部会员时长。`

/** The user's invite code for a club, and the list of those who used it. Without `givenClub`, the user picks a club. */
export function useReferralInvites(givenClub: () => number | undefined) {
  const tab = ref<'code' | 'records'>('code')
  const clubs = useResource('clubs', [], { enabled: () => givenClub() === undefined })
  const picked = ref<number>()
  watch(clubs.data, ([first]) => (picked.value ??= first?.id), { immediate: true })
  const clubId = computed(() => givenClub() ?? picked.value ?? 0)

  const code = useResource('referral-code', () => [clubId.value], {
    enabled: () => tab.value === 'code' && clubId.value > 0,
  })

  const page = ref(1)
  const records = useResource('referral-records', () => [clubId.value, page.value], {
    enabled: () => tab.value === 'records' && clubId.value > 0,
  })
  /** The last page that was loaded. It stays visible while the next page loads. */
  const shownRecords = shallowRef<Page<ReferralRecord> | null>(null)
  watch(
    clubId,
    () => {
      page.value = 1
      shownRecords.value = null
    },
    { flush: 'sync' },
  )
  watch(records.data, (answer) => (shownRecords.value = answer ?? shownRecords.value), { immediate: true })

  const { mark, copy: write } = useCopied<'code' | 'message'>()
  const copyError = ref('')
  watch([clubId, tab], () => (copyError.value = ''))

  async function copy(what: 'code' | 'message') {
    const own = code.data.value
    if (!own || (what === 'message' && !own.enabled)) return
    copyError.value = ''
    try {
      await write(what === 'code' ? own.code : referralInviteMessage(own.club.name, own.code), what)
    } catch (failure) {
      copyError.value = failureText(failure, '复制失败')
    }
  }

  return reactive({
    tab,
    clubs,
    clubId,
    pick: (id: number) => void (picked.value = id),
    code,
    records,
    shownRecords,
    page,
    /** Which text was copied a moment ago, otherwise null. */
    copied: mark,
    copyError,
    copy,
  })
}
