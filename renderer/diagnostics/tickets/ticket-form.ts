import type { SupportCategory } from '@vostrala/api/records/support'
import { computed, getCurrentScope, reactive, ref, type ShallowRef } from 'vue'
import type { AppInfo } from '../../../bridge'
import { api } from '../../core/api'
import { useResource } from '../../core/data'
import { inTime } from '../../core/request'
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
})
const needsDiagnostics = (category = '') => category === 'login' || category === 'network'

/** A new ticket. */
export function useTicketForm(info: ShallowRef<AppInfo | null>, tickets: Tickets, { attempt }: Operations) {
  const workspace = useWorkspace()
  const scope = getCurrentScope()
  const categories = useResource(
    'support-categories',
    [],
    async () => (await api.getHelpCategories()).items,
    (): SupportCategory[] => [],
  )

  const fields = reactive(empty())
  const submitting = ref(false)
  /** The first one until the user chooses. */
  const category = computed(
    () => categories.data.value.find(({ code }) => code === fields.category) ?? categories.data.value[0],
  )
  const offersDiagnostics = computed(() => info.value !== null && needsDiagnostics(category.value?.code))
  const complete = computed(() => Boolean(fields.subject.trim() && fields.body.trim()))

  function chooseCategory(code: string) {
    if (code === category.value?.code) return
    fields.category = code
    fields.tags = []
    if (!needsDiagnostics(code)) fields.withDiagnostics = false
  }

  function toggleTag(tag: string) {
    fields.tags = fields.tags.includes(tag)
      ? fields.tags.filter((other) => other !== tag)
      : [...fields.tags, tag]
  }

  function diagnostics() {
    if (!info.value || !fields.withDiagnostics) return
    const { version, platform, arch, overlayBackends } = info.value
    return { app_version: version, platform, arch, overlay_backends: overlayBackends }
  }

  async function submit() {
    if (submitting.value || !complete.value) return
    submitting.value = true
    await attempt(async () => {
      const { id } = await inTime(
        api.playerCreateTicket({
          category: category.value?.code ?? '',
          subject: fields.subject.trim(),
          body: fields.body.trim(),
          urgent: fields.urgent,
          tags: fields.tags,
          diagnostics: diagnostics(),
        }),
      )
      Object.assign(fields, empty())
      // Whoever has left the page meanwhile isn't led anywhere.
      if (!scope?.active) return
      void tickets.reload(false)
      workspace.supportTab = 'mine'
      // An older ticket must not stand there while the new one loads.
      workspace.supportTicket = 0
      void tickets.open(id)
    })
    submitting.value = false
  }

  return reactive({
    categories: reactive(categories),
    fields,
    submitting,
    category,
    offersDiagnostics,
    complete,
    chooseCategory,
    toggleTag,
    submit,
  })
}

export type NewTicket = ReturnType<typeof useTicketForm>
