import type { ChatMessage } from '@vostrala/api/records/chat'
import { computed, ref, shallowRef, useId } from 'vue'
import { api } from '../../core/api'
import { failureText } from '../../ui'
import { isCheckinKind } from '../model'
import { previewOf } from './message-texts'

export type ReportReason = 'ad' | 'porn' | 'abuse' | 'fraud' | 'politics' | 'other'

export const canReport = (message: ChatMessage, me: number): boolean =>
  message.sender_user_id !== me && message.id > 0 && !isCheckinKind(message.kind)

export function useReport() {
  const reporting = shallowRef<ChatMessage | null>(null)
  const reportReason = ref<ReportReason>('ad')
  const reportNote = ref('')
  const reportBusy = ref(false)
  const reportError = ref('')

  function openReport(message: ChatMessage) {
    reporting.value = message
    reportReason.value = 'ad'
    reportNote.value = reportError.value = ''
  }

  function closeReport() {
    if (!reportBusy.value) reporting.value = null
  }

  async function submitReport() {
    if (!reporting.value || reportBusy.value) return
    reportBusy.value = true
    reportError.value = ''
    try {
      await api.reportMessage(reporting.value.id, { reason: reportReason.value, note: reportNote.value })
      reporting.value = null
    } catch (failure) {
      reportError.value = failureText(failure, '举报没提交上去，请重试')
    } finally {
      reportBusy.value = false
    }
  }

  return {
    reporting,
    reportReason,
    reportReasonId: useId(),
    reportNote,
    reportBusy,
    reportError,
    reportPreview: computed(() => (reporting.value ? previewOf(reporting.value) : '')),
    openReport,
    closeReport,
    submitReport,
  }
}
