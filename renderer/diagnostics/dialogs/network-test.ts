import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import type { NetworkTestReport } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'

const POLL_MS = 500

const isActive = ({ state }: NetworkTestReport) => state === 'running' || state === 'stopping'
const isUnderWay = (report: NetworkTestReport) =>
  isActive(report) || report.state === 'uploading' || report.upload.retries

/** Shows the last network test, if there is one, and then those that the user starts here. */
export function useNetworkTest() {
  const { app } = bridge()
  const report = shallowRef<NetworkTestReport | null>(null)
  const loading = ref(true)
  const error = ref('')
  const busy = computed(() => loading.value || (report.value !== null && isActive(report.value)))
  const dialog = useLatest().begin()
  let timer: ReturnType<typeof setTimeout> | undefined

  const end = ({ id }: NetworkTestReport) => app.cancelNetworkTest(id).catch(() => {})

  function show(next: NetworkTestReport | null) {
    report.value = next
    clearTimeout(timer)
    if (next && isUnderWay(next)) timer = setTimeout(poll, POLL_MS, next)
  }

  async function poll(last: NetworkTestReport) {
    try {
      const next = await app.readNetworkTest(last.id)
      if (!dialog.aborted) show(next)
    } catch (failure) {
      void end(last)
      error.value = failureText(failure, '联网测试暂不可用')
      report.value = null
    }
  }

  /** Gets a report from the main process and shows it. Until then, `busy` is true and nothing else can be started. */
  async function load(ask: () => Promise<NetworkTestReport | null>) {
    loading.value = true
    error.value = ''
    try {
      const next = await ask()
      if (!dialog.aborted) return show(next)
      // The dialog with the stop button was closed meanwhile, so the test is stopped here.
      if (next && isActive(next)) void end(next)
    } catch (failure) {
      error.value = failureText(failure, '联网测试暂不可用')
    } finally {
      loading.value = false
    }
  }

  async function start() {
    if (!busy.value && report.value?.state !== 'uploading') await load(() => app.startNetworkTest())
  }

  async function stop() {
    if (!report.value) return
    try {
      await app.cancelNetworkTest(report.value.id)
      // Shown at once, because the next poll would report only later that the test is stopping.
      if (report.value?.state === 'running') report.value = { ...report.value, state: 'stopping' }
    } catch (failure) {
      error.value = failureText(failure, '联网测试暂不可用')
    }
  }

  /** Uploads the result again, after all automatic tries have failed. */
  async function upload() {
    if (!report.value) return
    const sent = app.uploadNetworkTest(report.value.id)
    show({ ...report.value, state: 'uploading', upload: { status: 'uploading' } })
    await sent.catch((failure) => (error.value = failureText(failure, '检测结果上传失败')))
  }

  void load(() => app.currentNetworkTest())
  onScopeDispose(() => {
    clearTimeout(timer)
    if (report.value && isActive(report.value)) void end(report.value)
  })

  return { report, loading, error, busy, start, stop, upload }
}
