import type { SupportTicketSummary, TicketDiagnostics } from '@vostrala/api/records/support'
import { computed, getCurrentScope, reactive, type ShallowRef } from 'vue'
import type { AppInfo } from '../../../bridge'
import { api } from '../../core/api'
import { accountState } from '../../core/data'
import { useResource } from '../../core/resources'
import { useWorkspace } from '../../core/workspace'
import type { Operations } from '../help/operations'
import type { Tickets } from './tickets'

const empty = () => ({
  category: '',
  subject: '',
  body: '',
  urgent: false,
  tags: [] as string[],
  withDiagnostics: false,
  submitting: false,
  /** The tickets before the first try to send. After a lost answer, a newer ticket with this subject is this draft. */
  before: null as SupportTicketSummary[] | null,
})
/** Kept when the page closes: an invitation, a link or a room may lead the user away from a half-written ticket. */
const draft = accountState(empty)

const needsDiagnostics = (category = '') => category === 'login' || category === 'network'

/** The form for a new ticket. */
export function useTicketForm(info: ShallowRef<AppInfo | null>, tickets: Tickets, { attempt }: Operations) {
  const workspace = useWorkspace()
  const scope = getCurrentScope()
  const categories = useResource('support-categories', [])

  /** The chosen category. Until the user has chosen one, the first category. */
  const category = computed(
    () => categories.data.value.find(({ code }) => code === draft.value.category) ?? categories.data.value[0],
  )
  const offersDiagnostics = computed(() => info.value !== null && needsDiagnostics(category.value?.code))
  const complete = computed(() => Boolean(draft.value.subject.trim() && draft.value.body.trim()))

  function chooseCategory(code: string) {
    if (code === category.value?.code) return
    draft.value.category = code
    draft.value.tags = []
    if (!needsDiagnostics(code)) draft.value.withDiagnostics = false
  }

  function toggleTag(tag: string) {
    const { tags } = draft.value
    draft.value.tags = tags.includes(tag) ? tags.filter((other) => other !== tag) : [...tags, tag]
  }

  function diagnostics(): TicketDiagnostics | undefined {
    if (!info.value || !draft.value.withDiagnostics) return
    const { version, platform, arch, overlayBackends } = info.value
    return { app_version: version, platform, arch, overlay_backends: overlayBackends }
  }

  async function submit() {
    const sent = draft.value
    if (sent.submitting || !complete.value) return
    sent.submitting = true
    await attempt(async () => {
      const ticket = {
        category: category.value?.code ?? '',
        subject: sent.subject.trim(),
        body: sent.body.trim(),
        urgent: sent.urgent,
        tags: sent.tags,
        diagnostics: diagnostics(),
      }
      sent.before ??= tickets.list.data
      const { id } = await api.playerCreateTicket(ticket, sent.before)
      // If the account has changed, `draft` belongs to the new account and must not be emptied.
      if (draft.value !== sent) return
      draft.value = empty()
      // If the user has left the page or this tab meanwhile, the new ticket isn't opened.
      if (!scope?.active || workspace.supportTab !== 'new') return
      workspace.supportTab = 'mine'
      // An older ticket must not be shown while the new one loads.
      workspace.supportTicket = 0
      void tickets.open(id)
    })
    sent.submitting = false
  }

  return reactive({
    categories: reactive(categories),
    draft,
    category,
    offersDiagnostics,
    complete,
    chooseCategory,
    toggleTag,
    submit,
  })
}

export type NewTicket = ReturnType<typeof useTicketForm>
