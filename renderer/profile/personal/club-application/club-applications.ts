import { computed, reactive, ref, watch } from 'vue'
import { api } from '../../../core/api'
import { useResource } from '../../../core/resources'
import { failureText } from '../../../ui'

const emptyForm = () => ({ club_name: '', contact: '', reason: '' })

/** The user's wishes for a club of their own. */
export function useClubApplications() {
  const applicationsQuery = reactive(useResource('club-applications', []))
  const applications = computed(() => applicationsQuery.data)
  const applyOpen = ref(false)
  /** Outlives the closed form: a reason of 500 characters isn't typed twice. */
  const applyForm = ref(emptyForm())
  const applying = ref(false)
  const applyError = ref('')

  const pendingApplication = computed(
    () => applications.value.find(({ status }) => status === 'pending') ?? null,
  )
  // A server that was given up on may have taken it: then neither the form nor its failure holds any more.
  watch(pendingApplication, (pending) => {
    if (!pending) return
    applyOpen.value = false
    applyError.value = ''
  })

  async function submitApplication() {
    if (applying.value) return
    applying.value = true
    applyError.value = ''
    const { club_name, contact, reason } = applyForm.value
    try {
      await api.createClubApplication({
        club_name: club_name.trim(),
        contact: contact.trim(),
        reason: reason.trim(),
      })
      applyOpen.value = false
      applyForm.value = emptyForm()
    } catch (failure) {
      applyError.value = failureText(failure, '提交失败')
    } finally {
      applying.value = false
    }
  }

  return {
    applicationsQuery,
    applications,
    applicationStatusText: { pending: '待审核', approved: '已通过', rejected: '已驳回' },
    pendingApplication,
    applyOpen,
    applyForm,
    applying,
    applyError,
    submitApplication,
  }
}
