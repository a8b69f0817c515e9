import type { Conversation } from '@vostrala/api/records/chat'
import { ref, shallowRef, watch } from 'vue'
import type { PopupMenuItem } from '../../../../bridge'
import { api } from '../../../core/api'
import { bridge } from '../../../core/bridge'
import { isFutureTime, isServiceSteward } from '../../model'
import { isPending, type ConversationList } from './list'
import type { Selection } from './selection'

/** The value of `resolving` while all pending conversations are being marked as 已处理. */
export const RESOLVING_ALL = -1
const NOT_SET = '设置失败，请重试'
/** All notices about marking conversations as 已处理 have this subject, so that a success replaces an earlier failure. */
const RESOLVING = 'resolve-all'

type Settings = Partial<Pick<Conversation, 'pinned' | 'muted' | 'ai_paused_until' | 'service_pending'>>

const isServed = (row: Conversation) => row.kind === 'club_service' && isServiceSteward(row)
const awaitsReply = (row: Conversation) => isServed(row) && isPending(row)

function menuOf(row: Conversation): PopupMenuItem[] {
  const mute = { id: 'mute', label: row.muted ? '取消免打扰' : '免打扰' }
  if (row.kind === 'room') return [mute]
  return [
    ...(awaitsReply(row) ? [{ id: 'resolve', label: '标记已处理' }] : []),
    { id: 'pin', label: row.pinned ? '取消置顶' : '置顶' },
    mute,
    { type: 'separator' },
    { id: 'leave', label: '删除会话' },
  ]
}

/** Actions on conversations that don't have to be opened for this. Nothing changes here until the server has agreed. */
export function useRowActions(selection: Selection, list: ConversationList) {
  const { chat, notice } = selection
  const resolving = ref(0)
  const confirmResolveAllOpen = ref(false)
  const leaving = shallowRef<Conversation | null>(null)

  const canMarkRead = ({ id, unread, last_seq }: Conversation) =>
    !chat.isTemporary(id) && unread > 0 && last_seq > 0

  function apply(id: number, settings: Settings) {
    chat.applySettings(id, settings)
    list.updateStewardSearchConversation(id, settings)
  }

  /** The last change that was reported as failed. If it arrives after all, the notice is removed. */
  const missed = shallowRef<{ id: number; wanted: Settings } | null>(null)
  function hasComeLate() {
    if (!missed.value) return false
    const { id, wanted } = missed.value
    const row = selection.findVisible(id)
    return !!row && Object.entries(wanted).every(([name, value]) => row[name as keyof Settings] === value)
  }
  watch(hasComeLate, (isSet) => isSet && notice.withdraw(NOT_SET))

  async function changeSettings(id: number, ask: () => Promise<Settings>, wanted?: Settings) {
    const failed = notice.attempt(NOT_SET)
    missed.value = null
    const before = { ...selection.findVisible(id) }
    try {
      const settings = await ask()
      const now = selection.findVisible(id)
      // A push may have brought this change already, and even a later one. Then the answer is out of date.
      const isCurrent = (name: string) =>
        !now || now[name as keyof Settings] === before[name as keyof Settings]
      if (Object.keys(settings).every(isCurrent)) apply(id, settings)
    } catch (failure) {
      failed(failure)
      if (wanted) missed.value = { id, wanted }
    }
  }

  const toggle = (name: 'pinned' | 'muted') => (row: Conversation) => {
    const patch = { [name]: !row[name] }
    return changeSettings(row.id, () => api.updateConversation(row.id, patch).then(() => patch), patch)
  }
  const togglePinned = toggle('pinned')
  const toggleMuted = toggle('muted')

  const toggleAIReply = (row: Conversation) =>
    changeSettings(row.id, async () => {
      const { ai_paused_until } = await api.setClubServiceAIReply(row.id, !isFutureTime(row.ai_paused_until))
      return { ai_paused_until }
    })

  async function markVisibleConversationsRead() {
    const rows = list.chatChannelConversations.value.filter(canMarkRead)
    if (rows.length === 0) return
    list.keptInFilter.clear()
    await Promise.allSettled(rows.map(({ id }) => chat.markRead(id)))
  }

  async function resolve(row: Conversation) {
    await api.resolveClubServiceConversation(row.id)
    apply(row.id, { service_pending: false })
    // If only the read mark fails, the conversation is resolved all the same. The store repeats the mark by itself.
    if (canMarkRead(row)) await chat.markRead(row.id).catch(() => {})
  }

  async function resolveServiceConversation(row: Conversation) {
    if (!isServed(row) || resolving.value) return
    resolving.value = row.id
    const failed = notice.attempt('标记已处理失败，请重试')
    try {
      await resolve(row)
      notice.show('已标记为已处理', { tone: 'success', about: RESOLVING })
    } catch (failure) {
      failed(failure)
    } finally {
      resolving.value = 0
    }
  }

  async function resolveAllPendingConversations() {
    confirmResolveAllOpen.value = false
    const rows = list.chatChannelConversations.value.filter(
      (row) => awaitsReply(row) && !chat.isTemporary(row.id),
    )
    if (rows.length === 0 || resolving.value) return
    resolving.value = RESOLVING_ALL
    const outcomes = await Promise.allSettled(rows.map(resolve))
    const failed = outcomes.filter(({ status }) => status === 'rejected').length
    list.keptInFilter.clear()
    if (failed) notice.show(`已处理 ${rows.length - failed} 条，${failed} 条失败`, { about: RESOLVING })
    else notice.show(`已将 ${rows.length} 条待回复标记为已处理`, { tone: 'success', about: RESOLVING })
    resolving.value = 0
  }

  async function openConversationMenu(row: Conversation) {
    if (chat.isTemporary(row.id)) return
    const chosen = await bridge().app.popupMenu(menuOf(row))
    if (chosen === 'resolve') await resolveServiceConversation(row)
    else if (chosen === 'pin') await togglePinned(row)
    else if (chosen === 'mute') await toggleMuted(row)
    else if (chosen === 'leave') leaving.value = row
  }

  async function confirmLeave() {
    if (!leaving.value) return
    const { id } = leaving.value
    await api.leaveConversation(id)
    if (selection.selectedId.value === id) selection.selectedId.value = 0
    chat.applyLeft(id)
    list.updateStewardSearchConversation(id, null)
  }

  return {
    togglePinned,
    toggleMuted,
    toggleAIReply,
    markVisibleConversationsRead,
    resolving,
    resolveServiceConversation,
    confirmResolveAllOpen,
    resolveAllPendingConversations,
    openConversationMenu,
    leaving,
    confirmLeave,
  }
}
