import type { RedeemPreview } from '@vostrala/api/records/commerce'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { api } from '../../core/api'
import { useLatest } from '../../core/data'
import { formatDate, formatMoney } from '../../core/format'
import { failureText } from '../../ui'
import { isMembershipArriving } from '../arriving-membership'
import type { ClubChoice } from '../ClubChoices.vue'
import { BANNED_TEXT, myMembership } from '../my-membership'
import { findGiftCodeBatch, validGiftCodes } from './gift-codes'

async function codesOfOrder(orderNo: string): Promise<string[]> {
  const batch = await findGiftCodeBatch(orderNo)
  if (!batch) throw new Error('暂未找到本单的兑换码，请重试')
  return validGiftCodes((await api.getGiftCode(batch.id)).codes)
}

async function previewMembership(code: string): Promise<RedeemPreview> {
  const preview = await api.previewRedeem(code)
  if (preview.kind !== 'membership') throw new Error('此兑换码不能用于兑换会员')
  return preview
}

function choicesOf({ needs_club, clubs, club_id, club_name }: RedeemPreview): ClubChoice[] {
  const bound = club_id ? [{ id: club_id, name: club_name, price_cents: undefined, eligible: true }] : []
  return (needs_club ? clubs : bound).map(({ id, name, price_cents, eligible }) => {
    const { banned_at, access_until } = myMembership(id) ?? {}
    const reason = banned_at ? BANNED_TEXT : !eligible && '月会费高于兑换码面值'
    const standing = access_until ? `会员有效期至 ${formatDate(access_until)}` : '尚未开通会员'
    return {
      id,
      name,
      note: reason || (isMembershipArriving(id) ? '会员正在到账' : standing),
      fee: price_cents == null ? undefined : `${formatMoney(price_cents)} / 月`,
      disabled: Boolean(reason),
    }
  })
}

/** Asks about the current subject and drops late answers about earlier ones. Asks nothing if the subject is empty. */
function useLookup<T>(subject: () => string, ask: (subject: string) => Promise<T>, otherwise: string) {
  const state = shallowRef<{ loading?: boolean; answer?: T; error?: string }>({})
  const attempts = ref(0)
  const latest = useLatest()
  watch(
    [subject, attempts],
    async ([now]) => {
      const lookup = latest.begin()
      state.value = { loading: now !== '' }
      if (!now) return
      const outcome = await ask(now).then(
        (answer) => ({ answer }),
        (failure: unknown) => ({ error: failureText(failure, otherwise) }),
      )
      if (!lookup.aborted) state.value = outcome
    },
    // Synchronous, so that a code is never shown with the clubs of another code.
    { immediate: true, flush: 'sync' },
  )
  return { state, retry: () => void (attempts.value += 1) }
}

/** Lets the user choose a code, which is given or belongs to an order, and a club at which it can be used. */
export function useGiftUse(props: { orderNo?: string; code?: string }) {
  const given = computed(() => props.code?.trim() ?? '')
  const order = useLookup(
    () => (given.value ? '' : (props.orderNo ?? '')),
    codesOfOrder,
    '兑换码加载失败，请重试',
  )
  const codes = computed(() => (given.value ? [given.value] : (order.state.value.answer ?? [])))

  const code = ref('')
  watch(codes, ([first]) => (code.value = first ?? ''), { immediate: true, flush: 'sync' })

  const check = useLookup(() => code.value, previewMembership, '兑换码校验失败，请重试')
  const clubId = ref<number | null>(null)
  watch(check.state, () => (clubId.value = null), { flush: 'sync' })

  const choices = computed(() => (check.state.value.answer ? choicesOf(check.state.value.answer) : []))
  return reactive({
    order: order.state,
    check: check.state,
    codes,
    code,
    clubId,
    choices,
    chosen: computed(() => choices.value.find(({ id, disabled }) => id === clubId.value && !disabled)),
    reload: order.retry,
    recheck: check.retry,
  })
}
