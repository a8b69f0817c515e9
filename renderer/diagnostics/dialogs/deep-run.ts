import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import type { DeepDiagnosticsReport } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'

const POLL_MS = 500

/** Runs the deep diagnostics for a report. They test the platform and, in a room, the connection to one teammate. */
export function useDeepRun(tell: (error: string) => void) {
  const { app, overlay } = bridge()
  const report = shallowRef<DeepDiagnosticsReport | null>(null)
  const running = ref(false)
  const capture = ref(false)
  /** The virtual addresses of the teammates in the room's network. */
  const peers = shallowRef<string[]>([])
  const peer = ref('')
  /** Both sides of a test enter the same id, so that the support finds both reports. */
  const sharedTestId = ref('')
  const dialog = useLatest().begin()
  let timer: ReturnType<typeof setTimeout> | undefined

  overlay
    .state()
    .then(({ virtualIp, peers: all }) => {
      peers.value = all.flatMap((each) =>
        each.virtualIp && !each.entry && each.virtualIp !== virtualIp ? [each.virtualIp] : [],
      )
      peer.value = peers.value[0] ?? ''
    })
    .catch(() => {})

  const end = ({ id }: DeepDiagnosticsReport) => app.cancelDeepDiagnostics(id).catch(() => {})

  function show(next: DeepDiagnosticsReport) {
    report.value = next
    running.value = next.state === 'running'
    if (running.value) timer = setTimeout(poll, POLL_MS, next)
  }

  async function poll(last: DeepDiagnosticsReport) {
    try {
      const next = await app.readDeepDiagnostics(last.id)
      if (!dialog.aborted) show(next)
    } catch (failure) {
      void end(last)
      tell(failureText(failure, '诊断读取失败'))
      running.value = false
    }
  }

  async function start() {
    if (running.value) return
    running.value = true
    tell('')
    try {
      const id = sharedTestId.value.trim()
      const next = await app.startDeepDiagnostics({
        capture: capture.value && peer.value !== '',
        ...(peer.value && { peerIp: peer.value }),
        ...(id && { sharedTestId: id }),
      })
      // The dialog with the stop button was closed meanwhile, so the run is stopped here.
      if (dialog.aborted) return void end(next)
      sharedTestId.value = next.shared_test_id
      show(next)
    } catch (failure) {
      tell(failureText(failure, '深度诊断失败'))
      running.value = false
    }
  }

  async function stop() {
    if (!report.value) return
    try {
      await app.cancelDeepDiagnostics(report.value.id)
    } catch {
      tell('停止请求失败，请关闭窗口以取消诊断')
    }
  }

  onScopeDispose(() => {
    clearTimeout(timer)
    if (report.value?.state === 'running') void end(report.value)
  })

  /** False while a run is being started: the run can only be stopped by its id, which isn't known yet. */
  const canStop = computed(() => report.value?.state === 'running')
  return { report, running, canStop, capture, peers, peer, sharedTestId, start, stop }
}
