import type { Event } from '@vostrala/api/records/events'
import { siteLinks } from '@vostrala/site'
import { computed, ref } from 'vue'
import { bridge } from '../../../core/bridge'
import { gameName } from '../../../core/catalog'
import { useCopied } from '../../../ui'
import type { PageActions } from './actions'
import type { EventRecord } from './event'
import type { Members } from './members'
import type { Registration } from './registration'

const defaultTemplate = `【沃斯拉】{活动}
{游戏} · {俱乐部}
点链接查看活动，也可打开沃斯拉客户端完成报名：
{链接}

{QQ群信息}`

/** Puts spaces around the link, because chat programs take text that touches a link for a part of it. */
function setApart(text: string, link: string): string {
  return text.split(link).reduce((before, after) => {
    const lead = /[a-z\d]$/i.test(before) ? ' ' : ''
    const trail = /^\S/.test(after) ? ' ' : ''
    return before + lead + link + trail + after
  })
}

/** Builds the invitation to an event, from the club's template if it has one. The event's link is always included. */
export function buildEventShareText(event: Event): string {
  const link = siteLinks.event(event.slug)
  const group = event.qq_group?.trim() ?? ''
  const values = new Map([
    ['活动', event.title],
    ['游戏', gameName(event.game)],
    ['俱乐部', event.club_name || '沃斯拉'],
    ['链接', link],
    ['QQ群', group],
    ['QQ群信息', group && `活动 QQ 群：${group}`],
  ])
  const template = event.club_event_share_template?.trim() ? event.club_event_share_template : defaultTemplate
  const text = template
    .replace(/\{([\p{L}\p{N}_]{1,16})\}/gu, (written, name: string) => values.get(name) ?? written)
    .trimEnd()
  if (text.includes(link)) return setApart(text, link)
  return text ? `${text}\n${link}` : link
}

function useEventShare() {
  const { copied: shareCopied, copy } = useCopied({ isInvite: true })
  return { shareCopied, copyEventShare: (event: Event) => copy(buildEventShareText(event)) }
}

/** Copies the address of the event's panel, or the invitation to the event. */
export function useEventCopies(
  { event }: EventRecord,
  { registration }: Registration,
  { actionError }: PageActions,
) {
  const { shareCopied, copyEventShare } = useEventShare()
  const copiedAddress = ref('')

  async function copyPanel() {
    const address = registration.value?.panel_url
    if (!address) return
    try {
      await bridge().app.copyText(address)
      copiedAddress.value = address
    } catch {
      actionError.value = '复制失败，请选中地址手动复制'
    }
  }

  async function copyShare() {
    if (!event.value) return
    await copyEventShare(event.value).catch(() => (actionError.value = '复制失败，请稍后重试'))
  }

  return {
    /** Whether the present panel address has been copied. False if the address has changed since. */
    copied: computed(
      () => copiedAddress.value !== '' && copiedAddress.value === registration.value?.panel_url,
    ),
    copyPanel,
    shareCopied,
    copyShare,
  } satisfies Members
}
