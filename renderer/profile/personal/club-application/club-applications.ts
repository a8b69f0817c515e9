import { computed, reactive, ref, watch } from 'vue'
import { api } from '../../../core/api'
import { useResource } from '../../../core/resources'
import { failureText } from '../../../ui'

const emptyForm = () => ({ club_name: '', contact: '', reason: '' })

/** The user's applications for a club of their own. */
export function useClubApplications() {
  const applicationsQuery = reactive(useResource('club-applications', []))
  const applications = computed(() => applicationsQuery.data)
  const applyOpen = ref(false)
  /** Kept when the form is closed, so that the user doesn't have to type a long reason again. */
  const applyForm = ref(emptyForm())
  const applying = ref(false)
  const applyError = ref('')

  const pendingApplication = computed(
    () => applications.value.find(({ status }) => status === 'pending') ?? null,
  )
  // The server may have accepted an application although its reply was lost. The form and its error are then outdated.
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
