import { reactive, ref, shallowRef } from 'vue'
import type { DiagnosticUploadResult, ProblemContext } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { failureText } from '../../ui'
import { useDeepRun } from './deep-run'

const untold = () => ({
  role: 'unknown' as NonNullable<ProblemContext['role']>,
  gameName: '',
  gameVersion: '',
  discoveryMethod: 'unknown' as NonNullable<ProblemContext['discoveryMethod']>,
  /** The value of the input field: local time without a time zone. */
  occurredAt: '',
  steps: '',
  relatedSoftware: false,
})
export type ProblemForm = ReturnType<typeof untold>

/** Uploads a diagnostic report with what the user says about the problem. */
export function useReportUpload() {
  const description = ref('')
  const problem = reactive(untold())
  const uploading = ref(false)
  const error = ref('')
  const result = shallowRef<DiagnosticUploadResult | null>(null)
  const deep = reactive(useDeepRun((text) => (error.value = text)))

  function problemContext(): ProblemContext {
    const { occurredAt, ...told } = problem
    const sharedTestId = deep.sharedTestId.trim()
    return {
      ...told,
      ...(sharedTestId && { sharedTestId }),
      ...(occurredAt && { occurredAt: new Date(occurredAt).toISOString() }),
      timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    }
  }

  async function upload() {
    if (uploading.value || deep.running || result.value) return
    uploading.value = true
    error.value = ''
    try {
      result.value = await bridge().app.uploadDiagnostics(description.value, problemContext())
    } catch (failure) {
      error.value = failureText(failure, '上传失败，请重试')
    } finally {
      uploading.value = false
    }
  }

  return reactive({ description, problem, uploading, error, result, deep, upload })
}
